/** A room imports only the rooms before it, types included. */
const ROOMS = [
  'domain',
  'platform',
  'db',
  'content',
  'ledger',
  'ui',
  'widgets',
  'server',
  'account',
  'reports',
  'recognition',
  'assistant',
  'sync',
  'team',
  'crews',
  'backup',
  'notify',
  'update',
  'entry',
  'shell',
  'screens',
];

/** The largest room has a line of its own, held in the same way. */
const TEAM_FOLDERS = ['crews', 'proposals', 'member', 'owner', 'passes', 'hosts'].map(
  folder => `team/${folder}`,
);

/**
 * The names go into the pattern unescaped, so ['domain', 'db'] gives ^src/(domain|db)/. The
 * closing slash keeps a room from matching a folder whose name only begins with the same letters.
 */
const inRooms = rooms => `^src/(${rooms.join('|')})/`;

/**
 * The slice takes in the room itself, so its own files may import each other: 'platform', at index
 * 1, may reach ^src/(domain|platform)/, and an import from src/db/ is an error. `scope` limits
 * which targets a rule judges; with '^src/team/' an import that leaves the team is left to the
 * rules made from ROOMS. The slash is replaced, so team/crews and the room crews get different
 * rule names.
 */
const eachOnlyEarlier = (rooms, scope) =>
  rooms.map((room, index) => ({
    name: `${room.replace('/', '-')}-imports-only-earlier-ones`,
    severity: 'error',
    from: {path: inRooms([room])},
    to: {path: scope, pathNot: inRooms(rooms.slice(0, index + 1))},
  }));

// 'team' gives way to its folders in every-room-is-listed, so an import from a file in an unlisted
// folder of src/team is an error too. A cycle counts in no-cycles only when none of its steps is a
// type-only import; src/sync/pass is held to the stricter rule after it. Both, like the order of
// the rooms, need tsPreCompilationDeps, which keeps type imports visible.
module.exports = {
  forbidden: [
    ...eachOnlyEarlier(ROOMS, '^src/'),
    ...eachOnlyEarlier(TEAM_FOLDERS, '^src/team/'),
    {
      name: 'every-room-is-listed',
      severity: 'error',
      from: {
        path: '^src/',
        pathNot: inRooms([...ROOMS.filter(room => room !== 'team'), ...TEAM_FOLDERS]),
      },
      to: {},
    },
    {
      name: 'rules-without-screens',
      comment: 'The ledger and what it calls must run without React.',
      severity: 'error',
      from: {path: '^src/(domain|db|content|ledger)/'},
      to: {path: 'node_modules/(react|react-native|expo-router)/'},
    },
    {
      name: 'device-packages-in-platform',
      comment: 'Only the platform room (and the one connection module) talks to the device.',
      severity: 'error',
      from: {path: '^src/', pathNot: '^src/(platform|db/connection|db/wasm-connection|db/browser)'},
      to: {
        path: 'node_modules/(expo-(application|audio|camera|clipboard|constants|crypto|device|document-picker|file-system|font|haptics|image-picker|intent-launcher|linking|network|notifications|print|secure-store|sharing|splash-screen|sqlite|status-bar|system-ui|updates)|@sqlite.org|jsqr)/',
      },
    },
    {
      name: 'app-without-stand-in',
      severity: 'error',
      from: {path: '^src/'},
      to: {path: '^stand-in/'},
    },
    {
      name: 'stand-in-without-phone',
      comment: 'It shares schemas and pure modules with the app, and nothing that needs a phone.',
      severity: 'error',
      from: {path: '^stand-in/'},
      to: {path: '^(src/platform|tests)/|node_modules/(react|expo)[^/]*/', reachable: true},
    },
    {
      name: 'no-cycles',
      severity: 'error',
      from: {},
      to: {circular: true, viaOnly: {dependencyTypesNot: ['type-only']}},
    },
    {
      name: 'no-cycles-of-types-in-the-sync',
      severity: 'error',
      from: {path: '^src/sync/pass/'},
      to: {circular: true},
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
