/*
 * Runs whole backup copies through a simulated phone: books are entered, an archive is built, and
 * its entries, manifest and database are read back or restored into a second phone. Many cases
 * also compare the phone before and after, because building edits only a snapshot and must leave
 * the live books alone. The failure cases check two things together: the message the user gets,
 * and that no scratch file stays behind. Spoiled archives are made from a good copy by changing
 * one thing, so each refusal has one cause.
 */
import {execFileSync} from 'node:child_process';
import {mkdtempSync, readFileSync, rmSync, writeFileSync} from 'node:fs';
import {tmpdir} from 'node:os';
import path from 'node:path';
import {unzipSync} from 'fflate';
import {describe, expect, it, onTestFinished} from 'vitest';
import {needPrograms} from '../../../scripts/programs.mjs';
import {manifestOf, queryArchive, withEntries, withManifest} from '../../../tests/backup/archives';
import {
  enterEverything,
  enterWork,
  insertRow,
  phoneWith,
  shareObjects,
} from '../../../tests/backup/books';
import {BackupPhone} from '../../../tests/backup/phone';
import {dataRevision} from '#/backup/due';
import {migrations} from '#/db/migrations';
import {setSetting} from '#/db/settings';

/**
 * The names come in archive order. The manifest and the database are packed first, so `slice(2)`
 * on this list leaves just the attachments.
 */
const namesIn = (archive: Uint8Array) => Object.keys(unzipSync(archive));

describe('a copy', () => {
  it('holds the manifest, the database and each file that is named, once', async () => {
    const phone = phoneWith('house');
    // No row names this file, so it must not reach the archive.
    phone.keep('photos/nobody.jpg');
    for (const name of ['team/requests/a.jpg', 'voice/a.m4a', 'photos/house.jpg']) {
      insertRow(phone, 'llm_jobs', {payload_uri: phone.keep(name)});
    }
    // Still 10 March in UTC, yet the archive's name below says 11.03.2026; `created_at` keeps the
    // instant unchanged.
    phone.deps.at('2026-03-10T22:30:00.000Z');
    const snapshots: unknown[] = [];
    const uri = await phone.keeper.buildBackupZip(undefined, taken => snapshots.push(taken));

    expect(decodeURIComponent(uri)).toBe('file:///cache/varnek-kelo-копия-11.03.2026.zip');
    // The finished archive is all that may remain: the scratch folder with the snapshot is gone by
    // now.
    expect(phone.leftovers()).toEqual([uri]);
    const archive = phone.contents.get(uri)!;
    // The jobs were entered as team, voice, photos, but the entries follow the order of the
    // attachment folders. The house photo is named by its own record and by a job, and still
    // appears once.
    expect(namesIn(archive).join(' ')).toBe(
      'manifest.json varnek-kelo.db voice/a.m4a photos/house.jpg team/requests/a.jpg',
    );
    const created_at = '2026-03-10T22:30:00.000Z';
    // The revision is compared after the build, so this also shows that making a copy doesn't
    // itself count as a change to the books. A complete copy carries no `missing`.
    expect(snapshots).toEqual([{revision: dataRevision(phone.db), created_at}]);
    expect(manifestOf(archive)).toEqual({
      format: 'varnek-kelo-backup',
      format_version: 2,
      app_version: '1.2.3',
      migrations: migrations.length,
      created_at,
      document_uri: 'file:///documents/',
      files: 3,
    });
  });

  it('is an ordinary ZIP file without the secrets of the phone', {timeout: 600_000}, async () => {
    // Independent programs judge the archive here, since a mistake shared by the packing and
    // unpacking code would pass unnoticed.
    needPrograms(['zip', 'unzip', 'sqlite3']);
    const phone = new BackupPhone();
    enterEverything(phone);
    setSetting(phone.db, 'device_token', 'token-of-this-phone', phone.deps);
    setSetting(phone.db, 'cloud_backup_key', 'RECOVERYKEYOFTH1SPH0NE00', phone.deps);
    // These values are stored in sealed form. Two are expected: with the two plain secrets they
    // make the four `false` results below.
    const sealed = phone.sql.all<{value: string}>(
      `SELECT value FROM settings WHERE value LIKE 'aes%'`,
    );
    const folder = mkdtempSync(path.join(tmpdir(), 'copy-'));
    onTestFinished(() => rmSync(folder, {recursive: true}));
    const unpacked = path.join(folder, 'unpacked');
    const run = (cwd: string, program: string, ...args: string[]) =>
      execFileSync(program, args, {cwd, encoding: 'utf8'});

    writeFileSync(path.join(folder, 'copy.zip'), await phone.copy());
    expect(run(folder, 'unzip', '-t', 'copy.zip')).toContain('No errors detected');
    run(folder, 'unzip', 'copy.zip', '-d', unpacked);
    expect(run(unpacked, 'sqlite3', 'varnek-kelo.db', 'pragma integrity_check')).toBe('ok\n');
    // The raw bytes are searched instead of the rows, because SQLite can leave deleted values in
    // free pages where no query would show them.
    const database = readFileSync(path.join(unpacked, 'varnek-kelo.db'));
    const secrets = ['token-of-this-phone', 'RECOVERYKEY', ...sealed.map(({value}) => value)];
    expect(secrets.map(secret => database.includes(secret))).toEqual([false, false, false, false]);

    // An archive repacked by hand must restore as well: `zip -r` adds entries for the folders
    // themselves and needn't keep the original order.
    run(unpacked, 'zip', '-r', '../again.zip', '.');
    const next = new BackupPhone();
    await next.restore(readFileSync(path.join(folder, 'again.zip')));
    expect([next.books(), next.keptFiles()]).toEqual([phone.books(), phone.keptFiles()]);
  });

  it('leaves out what belongs to the phone, and leaves it on the phone', async () => {
    const phone = phoneWith('house');
    shareObjects(phone);
    const own = ['_team_versions', '_team_payouts', 'razu_return_marks'];
    for (const table of own) insertRow(phone, table, {});
    phone.sql.exec(`UPDATE _team_payouts SET status = 'sent'`);
    insertRow(phone, 'report_link_revocations', {link_id: 1});
    setSetting(phone.db, 'account', '{}', phone.deps);
    // Joins one count per table into a single string: seven tables without rows give '0000000',
    // and seven with one row each give '1111111'.
    const counts = [...own, 'report_link_revocations', 'backup_state', 'settings', '_team_state']
      .map(table => `(SELECT count(*) FROM ${table})`)
      .join(' || ');
    // Reduced to 0 or 1 with EXISTS, because the number of noted changes doesn't matter here.
    const query = `SELECT ${counts} AS counts, shared_at, EXISTS (SELECT 1 FROM _team_dirty) AS noted
      FROM objects`;

    const archive = await phone.copy();
    // The same query runs against the copy and then the phone, so rows removed from the live
    // database by mistake would fail the second check.
    expect(queryArchive(archive, query)).toEqual([{counts: '0000000', shared_at: null, noted: 0}]);
    expect(phone.sql.all(query)).toEqual([
      {counts: '1111111', shared_at: phone.deps.now(), noted: 1},
    ]);
  });

  it('leaves out an object that was handed to a workspace', async () => {
    const phone = phoneWith('house');
    const object_id = enterWork(phone, 'handed');
    // The house holds rowid 1 in these tables, so whatever comes after it belongs to the handed
    // object.
    const rowsOf = (table: string) => phone.sql.all(`SELECT id FROM ${table} WHERE rowid > 1`);
    const tables = [
      'objects',
      'work_types',
      'object_works',
      'outputs',
      'output_items',
      'output_photos',
    ];
    // The object can be named in the trash in two ways, as the owner of a record or as the record
    // itself, and both rows must go.
    insertRow(phone, 'trash', {object_id});
    insertRow(phone, 'trash', {record_id: object_id});
    insertRow(phone, 'llm_jobs', {context_json: JSON.stringify({object_id})});
    // A context that isn't valid JSON can't be matched to the object. It must neither break the
    // copy nor be taken for a match, so this job stays.
    insertRow(phone, 'llm_jobs', {context_json: 'damaged'});
    // The marker lists the handed rows as pairs of a table name and its row ids.
    const archive_json = JSON.stringify(tables.map(table => [table, rowsOf(table)]));
    insertRow(phone, 'razu_transfer_markers', {object_id, phase: 'active', archive_json});

    const archive = await phone.copy();
    const count = (table: string) => queryArchive(archive, `SELECT 1 FROM ${table}`).length;
    // One object is left, the house. Both work types stay although the marker lists one, no trash
    // remains, and the one job is that with the damaged context.
    expect(['objects', 'work_types', 'trash', 'llm_jobs'].map(count)).toEqual([1, 2, 0, 1]);
    expect(namesIn(archive).slice(2)).toEqual(['photos/house.jpg']);
  });
});

describe('a file that is gone', () => {
  it('is counted in the copy when a live record names it, whichever table met it first', async () => {
    const phone = phoneWith('house');
    const gone = (name: string) => `file:///documents/${name}`;
    // Removes the files but not the rows, so the records now point at nothing.
    phone.contents.clear();
    insertRow(phone, 'llm_jobs', {payload_uri: gone('photos/house.jpg')});
    insertRow(phone, 'llm_jobs', {payload_uri: gone('voice/a.m4a')});
    // This file exists, but in a subfolder, and attachments are listed only directly in their
    // folders. So it isn't packed, and `files` stays 0.
    insertRow(phone, 'report_templates', {source_file_uri: phone.keep('templates/sub/a.xlsx')});

    const snapshots: unknown[] = [];
    const uri = await phone.keeper.buildBackupZip('copy.zip', taken => snapshots.push(taken));
    const archive = phone.contents.get(uri)!;
    // Missing files are counted by address, so the house photo counts once although a photo record
    // and a job both name it.
    expect([manifestOf(archive), ...snapshots]).toMatchObject([
      {files: 0, missing: 2},
      {missing: 2},
    ]);

    // An archive with missing files is still complete by its own manifest, and the records come
    // back without them.
    const next = new BackupPhone();
    await next.restore(archive);
    expect(next.books()).toMatchObject({outputs: [{}], report_templates: [{}]});
  });

  it('stops no copy when only retired rows, jobs, unsaved forms or comments name it', async () => {
    const phone = new BackupPhone();
    enterEverything(phone);
    insertRow(phone, 'llm_jobs', {status: 'done', payload_uri: phone.keep('voice/a.m4a')});
    phone.sql.exec(`UPDATE output_photos SET deleted_at = '2026-03-10';
      UPDATE reports SET comments_json = '[{"text": "file:///c/smeta.xls"}]'`);
    // Leaves only the receipt. Deleting from a Map while walking its keys is well defined in
    // JavaScript.
    for (const uri of phone.contents.keys())
      if (!uri.includes('bought')) phone.contents.delete(uri);
    const before = phone.books();

    const archive = await phone.copy();
    expect(namesIn(archive).slice(2)).toEqual(['receipts/bought.jpg']);
    // A job that still waited for its recording can't run without it, so it is marked failed with
    // a reason. A finished job only loses the address.
    expect(queryArchive(archive, 'SELECT status, error, payload_uri FROM llm_jobs')).toEqual([
      {status: 'failed', error: 'Запись не сохранилась на телефоне', payload_uri: null},
      {status: 'done', error: null, payload_uri: null},
    ]);
    // The jobs were changed in the snapshot alone; on the phone they read as before.
    expect(phone.books()).toEqual(before);
  });

  it('fails the build during which it was deleted', async () => {
    const phone = phoneWith('house');
    // Writing of the archive starts after the attachments were chosen and before the photo is
    // read, so the file disappears in exactly that gap.
    phone.onWrite = write => {
      if (write.endsWith('archive.zip'))
        phone.contents.delete('file:///documents/photos/house.jpg');
    };
    await expect(phone.copy()).rejects.toThrow('файл photos/house.jpg удалён');
    expect(phone.leftovers()).toEqual([]);
  });

  it('is not gone on an iPhone whose documents folder has moved', async () => {
    // The system may give an app a new container folder, after which addresses saved earlier name
    // a folder that no longer exists.
    const folder = (id: string) =>
      `file:///var/mobile/Containers/Data/Application/${id}/Documents/`;
    const earlier = new BackupPhone({documents: folder('A')});
    enterEverything(earlier);
    const updated = new BackupPhone({documents: folder('B')});
    // The manifest is made to claim folder B, so the restore finds nothing to replace and the
    // books keep their addresses in folder A. The next line makes sure of that starting state.
    await updated.restore(withManifest(await earlier.copy(), {document_uri: folder('B')}));
    expect(JSON.stringify(updated.books())).toContain(folder('A'));

    const next = new BackupPhone();
    // Building must point the snapshot's rows at folder B before it looks for files; otherwise
    // every attachment would seem gone.
    await next.restore(await updated.copy());
    expect([next.books(), next.keptFiles()]).toEqual([earlier.books(), earlier.keptFiles()]);
  });
});

describe('opening', () => {
  const FOREIGN = 'это не резервная копия Zurade Doda';
  const DAMAGED = 'резервная копия повреждена (manifest)';
  // Each helper returns a function that spoils a good archive; `null` takes an entry out, while
  // the text 'null' is a manifest that parses to nothing.
  const entries = (changes: Parameters<typeof withEntries>[1]) => (archive: Uint8Array) =>
    withEntries(archive, changes);
  const manifest = (changes: object) => (archive: Uint8Array) => withManifest(archive, changes);

  // A wrong format or a folder address without its closing slash makes the archive foreign; a
  // manifest of the right format with unusable contents makes it damaged. The padding alone
  // exceeds the limit of 2 ** 20 bytes. In the last row `at >> 5 === 150` picks the 32 bytes from
  // 4800 to 4831 and flips the lowest bit of each.
  it.each([
    [FOREIGN, entries({'manifest.json': null})],
    [FOREIGN, entries({'varnek-kelo.db': null})],
    [FOREIGN, entries({'manifest.json': 'null'})],
    [FOREIGN, manifest({format: 'other'})],
    [FOREIGN, manifest({document_uri: ''})],
    [FOREIGN, manifest({document_uri: 'file:///documents'})],
    [DAMAGED, entries({'manifest.json': '{'})],
    [DAMAGED, manifest({created_at: 'вчера'})],
    [DAMAGED, manifest({files: undefined})],
    [DAMAGED, manifest({padding: ' '.repeat(2 ** 20)})],
    [
      'копия сделана более новой версией приложения - сначала обновите приложение',
      manifest({format_version: 3}),
    ],
    ['в копии 0 файлов из 1 - архив неполный', entries({'photos/house.jpg': null})],
    [
      'архив повреждён',
      // One bit alone may unpack to the same: a run of zeros is copied from anywhere in it.
      (archive: Uint8Array) => archive.map((byte, at) => (at >> 5 === 150 ? byte ^ 1 : byte)),
    ],
  ])('refuses and keeps nothing: %s', async (message, spoil) => {
    const phone = phoneWith('house');
    await expect(phone.open(spoil(await phone.copy()))).rejects.toThrow(message);
    expect(phone.leftovers()).toEqual([]);
  });

  it('keeps only the latest copy, until it is discarded', async () => {
    const phone = phoneWith('house');
    // JSON drops the undefined field. `Number(undefined)` is NaN, which is not greater than the
    // supported version, so a manifest without a version still opens.
    const archive = withManifest(await phone.copy(), {format_version: undefined});
    const [earlier, latest] = [await phone.open(archive), await phone.open(archive)];

    // Both picks were unpacked into the same folder. Discarding the earlier one must therefore do
    // nothing, or it would delete the files of the latest.
    await phone.keeper.discardPicked(earlier);
    await expect(phone.keeper.restoreBackup(earlier)).rejects.toThrow('копия больше не открыта');
    expect(phone.leftovers()).toContain('file:///cache/restore/photos/house.jpg');
    await phone.keeper.discardPicked(latest);
    expect(phone.leftovers()).toEqual([]);
  });
});
