/** Calls go down this list: a room may import the rooms before it, never those after it. */
const features = [
  'server',
  'reports',
  'recognition',
  'assistant',
  'team',
  'backup',
  'account',
  'notify',
  'update',
];

const rooms = {
  domain: [],
  platform: ['domain'],
  db: ['domain', 'platform'],
  content: ['db', 'domain'],
  ledger: ['db', 'domain', 'team', 'reports', 'server'],
  ui: ['domain', 'db', 'platform'],
  entry: ['domain', 'platform', 'db', 'content', 'ledger', 'ui', ...features],
  shell: ['domain', 'platform', 'db', 'content', 'ledger', 'ui', 'entry', ...features],
};
for (const room of features) {
  rooms[room] = [
    'domain',
    'platform',
    'db',
    'content',
    'ledger',
    'ui',
    ...features.filter(f => f !== room),
  ];
}

module.exports = {
  forbidden: [
    ...Object.entries(rooms).map(([room, allowed]) => ({
      name: `${room}-imports-down`,
      severity: 'error',
      from: {path: `^src/${room}/`, pathNot: '\\.test\\.tsx?$'},
      to: {path: '^src/', pathNot: `^src/(${[room, ...allowed].join('|')})/`},
    })),
    {
      name: 'rules-without-screens',
      comment: 'The ledger and what it calls must run without React.',
      severity: 'error',
      from: {path: '^src/(domain|db|content|ledger)/', pathNot: '\\.test\\.tsx?$'},
      to: {path: 'node_modules/(react|react-native|expo-router)/'},
    },
    {
      name: 'device-packages-in-platform',
      comment: 'Only the platform room (and the one connection module) talks to the device.',
      severity: 'error',
      from: {path: '^src/', pathNot: '^src/(platform|db/connection|db/wasm-connection|db/browser)'},
      to: {
        path: 'node_modules/(expo-(application|clipboard|crypto|document-picker|file-system|font|haptics|image-picker|network|notifications|print|secure-store|sharing|splash-screen|sqlite|status-bar|system-ui)|@sqlite.org)/',
      },
    },
    {
      name: 'no-cycles',
      severity: 'error',
      from: {},
      to: {circular: true, viaOnly: {dependencyTypesNot: ['type-only']}},
    },
  ],
  options: {
    doNotFollow: {path: 'node_modules'},
    exclude: {path: '\\.test\\.tsx?$'},
    tsPreCompilationDeps: true,
    tsConfig: {fileName: 'tsconfig.json'},
    enhancedResolveOptions: {extensions: ['.ts', '.tsx', '.js', '.mjs', '.json']},
  },
};
