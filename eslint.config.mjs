/*
 * Gives ESLint one list of settings, in which a later entry wins over an earlier one for the files
 * that both match. A rule set again has its options replaced, not merged, so an entry that adds to
 * a list of bans must repeat the whole list. The shared syntax bans are therefore kept in one
 * array and spread wherever that rule is set. Broad settings come first, and the exceptions for
 * single folders follow them.
 */
import reactHooks from 'eslint-plugin-react-hooks';
import tseslint from 'typescript-eslint';

const rowReturning = String.raw`/^\s*(select|pragma|with|vacuum)/i`;

/**
 * The selectors go by the name of the called property, whatever object it belongs to, and by
 * direct children, so they see a template or callback written in the call itself. A new ban added
 * here holds in both places that spread the array.
 */
const restricted = [
  {
    selector: "CallExpression[callee.property.name='localeCompare']",
    message: 'Sort with inRussian: the phone builds a collator for each localeCompare.',
  },
  {
    // The phone's driver leaves the cursor of a raw single-row read open; VACUUM then fails as busy.
    selector:
      "CallExpression[callee.property.name='get'] > TaggedTemplateExpression[tag.name='sql']",
    message: 'Read raw SQL with db.all(sql`…`)[0]: a raw get leaves its cursor open on the phone.',
  },
  {
    selector: `CallExpression[callee.property.name='run'] > TaggedTemplateExpression[tag.name='sql'][quasi.quasis.0.value.raw=${rowReturning}]`,
    message:
      'A statement that returns rows is read with db.all, or its cursor stays open on the phone.',
  },
  {
    selector:
      "CallExpression[callee.property.name='transaction'] > ArrowFunctionExpression[async=true]",
    message: 'Transactions are synchronous: an async callback commits before its first await.',
  },
];

/**
 * The entry with nothing but `ignores` takes those paths out of linting altogether, while
 * `ignores` beside `files` only narrows its own entry: src/db/app-db.ts still gets the general
 * bans, without the one on calls at the top of a module. disableTypeChecked must stay after the
 * recommended set, whose typed rules it switches off for plain JavaScript. In the walks, the ban
 * on importing `test` takes the place of the one on Pressable.
 */
export default tseslint.config(
  {
    ignores: [
      'dist',
      'node_modules',
      'android',
      'ios',
      '.expo',
      'test-results',
      '.dependency-cruiser.cjs',
      '*.config.js',
    ],
  },
  ...tseslint.configs.recommendedTypeChecked,
  {
    languageOptions: {
      parserOptions: {
        projectService: {
          allowDefaultProject: [
            'eslint.config.mjs',
            'scripts/*.mjs',
            'scripts/*.js',
            'index.js',
            'index.web.js',
          ],
        },
        tsconfigRootDir: import.meta.dirname,
      },
    },
    plugins: {'react-hooks': reactHooks},
    rules: {
      'react-hooks/rules-of-hooks': 'error',
      'react-hooks/exhaustive-deps': 'error',
      '@typescript-eslint/consistent-type-imports': ['error', {fixStyle: 'separate-type-imports'}],
      '@typescript-eslint/no-unused-vars': [
        'error',
        {argsIgnorePattern: '^_', varsIgnorePattern: '^_'},
      ],
      '@typescript-eslint/switch-exhaustiveness-check': [
        'error',
        {considerDefaultExhaustiveForUnions: true},
      ],
      'no-console': ['error', {allow: ['warn', 'error']}],
      'no-restricted-imports': [
        'error',
        {
          name: 'react-native',
          importNames: ['Pressable'],
          message: 'Take it from #/ui/kit/Pressable, which takes a double tap for one.',
        },
      ],
      'no-restricted-syntax': ['error', ...restricted],
    },
  },
  {
    files: ['src/**'],
    ignores: [
      '**/*.test.ts',
      'src/db/app-db.ts',
      'src/db/browser/sqlite-settings.ts',
      'src/shell/start/RootLayout.tsx',
    ],
    rules: {
      'no-restricted-syntax': [
        'error',
        ...restricted,
        {
          selector: 'Program > ExpressionStatement > CallExpression',
          message:
            'A module runs when it is first used, so nobody can count on this: make it a step of src/shell/start.',
        },
      ],
    },
  },
  {
    // No React here: `useOnObject` books the use of a material.
    files: ['src/ledger/**'],
    rules: {'react-hooks/rules-of-hooks': 'off'},
  },
  {
    files: ['**/*.mjs', '**/*.js'],
    ...tseslint.configs.disableTypeChecked,
  },
  {
    // The entry chooses when the app's modules load, and Metro's configuration requires the script.
    files: ['index.web.js', 'scripts/*.js'],
    rules: {'@typescript-eslint/no-require-imports': 'off'},
  },
  {
    files: ['tests/walks/*.spec.ts'],
    rules: {
      'no-restricted-imports': [
        'error',
        {
          name: '@playwright/test',
          importNames: ['test'],
          message: 'Take it from ./fixtures, which serves the app and its stand-in.',
        },
      ],
    },
  },
  {
    files: ['scripts/**', 'tests/**'],
    rules: {'no-console': 'off'},
  },
);
