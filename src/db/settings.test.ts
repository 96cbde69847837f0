/*
 * Checks how settings are kept: one row a key, which of them move the backup revision, how secrets
 * are encrypted under a key held outside the database, and how a workspace sends device settings
 * to the personal database it is bound to. Each test starts with a fresh database in memory and an
 * empty key store. That store is module state, so tests that need another one call `setKeyStore`
 * again, which also drops the cached key and the warnings already given.
 */
import {eq, sql} from 'drizzle-orm';
import {beforeEach, describe, expect, it, test, vi} from 'vitest';
import type {SettingKey} from '#/domain';
import {SETTING_KEYS, settingsThatAre} from '#/domain';
import {memoryConnection, snapshotOf} from '../../tests/sqlite';
import {fixedDeps, memoryDb} from '../../tests/support';
import type {Database} from './database';
import {queryHandle} from './database';
import {DomainError} from './domain-error';
import {migrateTo} from './migrate';
import {settings} from './schema/records';
import type {KeyStore} from './secrets';
import {setKeyStore} from './secrets';
import {
  getConsumablesMode,
  getSetting,
  isDeviceSetting,
  isWorkspaceDb,
  setSetting,
  withDeviceAuthority,
} from './settings';

const deps = fixedDeps();
const randomBytes = (count: number) => crypto.getRandomValues(new Uint8Array(count));

function keyStore(): KeyStore & {keys: Map<string, string>} {
  const keys = new Map<string, string>();
  return {
    keys,
    // A Map gives undefined for a missing name, but the cipher code takes null alone as the sign
    // that no key is kept.
    readKey: name => keys.get(name) ?? null,
    writeKey: (name, value) => void keys.set(name, value),
  };
}

/**
 * Reads the row past `getSetting`, so it shows the text as stored, still encrypted, and finds
 * deleted rows too.
 */
const rowOf = (db: Database, key: string) =>
  db.select().from(settings).where(eq(settings.key, key)).get();

let db: Database;
beforeEach(() => {
  db = memoryDb();
  setKeyStore(keyStore(), randomBytes);
});

describe('a setting', () => {
  it('keeps its row when it is written again, also after a deletion', () => {
    deps.at('2026-03-10T09:00:00.000Z');
    setSetting(db, 'haptics', '1', deps);
    const first = rowOf(db, 'haptics');
    db.update(settings).set({deleted_at: deps.now()}).run();
    expect(getSetting(db, 'haptics')).toBeNull();

    deps.at('2026-03-11T09:00:00.000Z');
    setSetting(db, 'haptics', '0', deps);
    expect(getSetting(db, 'haptics')).toBe('0');
    // `first` was read before the deletion, so this also demands that `deleted_at` is reset and
    // `created_at` kept.
    expect(rowOf(db, 'haptics')).toEqual({
      ...first,
      value: '0',
      updated_at: '2026-03-11T09:00:00.000Z',
    });
  });

  it('counts as a change of the data unless it is the phone’s own or one of the uncounted', () => {
    const revision = () =>
      db.all<{revision: number}>(sql`SELECT revision FROM backup_state`)[0]!.revision;
    // The filter writes as it goes: each key is set once, and those that leave the revision as it
    // was are collected.
    const silent = SETTING_KEYS.filter(key => {
      const before = revision();
      setSetting(db, key, 'new', deps);
      return revision() === before;
    });
    const uncounted = [...settingsThatAre('phone'), ...settingsThatAre('uncounted')];
    expect(silent.sort()).toEqual(uncounted.sort());
  });

  test.each([
    [null, 'items'],
    ['', 'items'],
    ['weekly', 'items'],
    ['monthly_sum', 'monthly_sum'],
  ])('consumables mode stored as %j reads as %s', (stored, mode) => {
    // For null nothing is written, which tests a missing row rather than an empty value.
    if (stored !== null) setSetting(db, 'consumables_mode', stored, deps);
    expect(getConsumablesMode(db)).toBe(mode);
  });
});

describe('a secret setting', () => {
  const token = 'b3c1f0a2-device-token-of-this-phone';

  it.each<SettingKey>(['device_token', 'cloud_backup_key'])('%s is never stored as it is', key => {
    setSetting(db, key, token, deps);
    expect(rowOf(db, key)!.value).not.toContain(token);
    expect(getSetting(db, key)).toBe(token);
  });

  it('found in the clear is read unchanged and encrypted when it is next written', () => {
    setSetting(db, 'device_token', 'x', deps);
    // Puts clear text past `setSetting` into the row that the line before made. It lacks the
    // 'aes-gcm:' prefix, so `openSecret` hands it back as it is.
    db.update(settings).set({value: token}).run();
    expect(getSetting(db, 'device_token')).toBe(token);
    setSetting(db, 'device_token', token, deps);
    expect(rowOf(db, 'device_token')!.value).not.toBe(token);
    expect(getSetting(db, 'device_token')).toBe(token);
  });

  it('leaves no trace of the clear text in the file', () => {
    const connection = memoryConnection();
    const file = queryHandle(connection);
    migrateTo(file);
    setSetting(file, 'device_token', 'x', deps);
    file.update(settings).set({value: token}).run();
    // Otherwise the encrypted text would happen to take the place of the clear one.
    setSetting(file, 'haptics', '1', deps);
    // Searches the bytes of the whole database, because SQLite can leave old text in freed space
    // where no query would show it.
    const isReadable = () => Buffer.from(snapshotOf(connection)).includes(token);
    // Proves that the search can find the token; without this the false below would mean little.
    expect(isReadable()).toBe(true);
    setSetting(file, 'device_token', token, deps);
    expect(isReadable()).toBe(false);
  });

  it('survives a restart with the same key store and counts as missing with another one', () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const store = keyStore();
    setKeyStore(store, randomBytes);
    setSetting(db, 'device_token', token, deps);
    // Stands for a restart: the cached key is dropped and must come from the store again.
    setKeyStore(store, randomBytes);
    expect(getSetting(db, 'device_token')).toBe(token);

    setKeyStore(keyStore(), randomBytes);
    // Both reads fail to decrypt, but the second finds the setting's name in `warned` and stays
    // silent.
    expect([1, 2].map(() => getSetting(db, 'device_token'))).toEqual([null, null]);
    expect(warn).toHaveBeenCalledOnce();
    setSetting(db, 'device_token', 'registered anew', deps);
    expect(getSetting(db, 'device_token')).toBe('registered anew');
  });

  it('is neither lost nor overwritten while the key store is out of reach', () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const store = keyStore();
    setKeyStore(store, randomBytes);
    setSetting(db, 'cloud_backup_key', token, deps);

    const locked = () => {
      throw new Error('locked');
    };
    // `writeKey` still works, so a new key made by mistake would really replace the old one and
    // the last check would fail.
    setKeyStore({readKey: locked, writeKey: store.writeKey}, randomBytes);
    expect(getSetting(db, 'cloud_backup_key')).toBeNull();
    // A read that raises isn't taken for a missing key: the error leaves `sealSecret` before it
    // can make a new one.
    expect(() => setSetting(db, 'cloud_backup_key', 'another', deps)).toThrow('locked');

    setKeyStore(store, randomBytes);
    expect(getSetting(db, 'cloud_backup_key')).toBe(token);
  });

  it('is cleared without the key store', () => {
    setSetting(db, 'device_token', token, deps);
    setSetting(db, 'device_token', '', deps);
    expect(rowOf(db, 'device_token')!.value).toBe('');
    expect(getSetting(db, 'device_token')).toBe('');
  });
});

describe('a workspace bound to the personal database', () => {
  it('keeps device settings in the personal database, in transactions too', () => {
    const personal = memoryDb();
    const workspace = withDeviceAuthority(db, personal);
    // The settings are written through the innermost handle, so the binding has to pass from each
    // transaction to the one nested in it.
    workspace.transaction(tx =>
      tx.transaction(nested => {
        setSetting(nested, 'theme_mode', 'dark', deps);
        setSetting(nested, 'razu_team_of_tomorrow', '1', deps);
        setSetting(nested, 'output_drafts', '{}', deps);
      }),
    );
    const keysIn = (handle: Database) =>
      handle
        .select()
        .from(settings)
        .all()
        .map(row => row.key);
    expect(keysIn(personal)).toEqual(['theme_mode', 'razu_team_of_tomorrow']);
    expect(keysIn(db)).toEqual(['output_drafts']);
    expect(getSetting(workspace, 'theme_mode')).toBe('dark');
    // `db` itself stays a plain handle: it looks in its own table and doesn't see what went to the
    // personal database.
    expect(getSetting(db, 'theme_mode')).toBeNull();
  });

  it('leaves device settings written when its own transaction fails', () => {
    const personal = memoryDb();
    const workspace = withDeviceAuthority(db, personal);
    expect(() =>
      workspace.transaction(tx => {
        setSetting(tx, 'theme_mode', 'dark', deps);
        setSetting(tx, 'output_drafts', '{}', deps);
        throw new Error('full');
      }),
    ).toThrow('full');
    // 'theme_mode' went to the personal database, which the rollback doesn't reach;
    // 'output_drafts' was in the workspace and went with it.
    expect(getSetting(workspace, 'theme_mode')).toBe('dark');
    expect(getSetting(workspace, 'output_drafts')).toBeNull();
  });

  it('is bound once', () => {
    const personal = memoryDb();
    const workspace = withDeviceAuthority(db, personal);
    // Binding the same pair again gives back the same handle, whether it starts from the plain
    // database or the bound one.
    expect(withDeviceAuthority(db, personal)).toBe(workspace);
    expect(withDeviceAuthority(workspace, personal)).toBe(workspace);
    expect([db, personal, workspace].map(isWorkspaceDb)).toEqual([false, false, true]);
    // The plain handle is refused as well, so the binding is remembered for the database it was
    // made from.
    for (const handle of [db, workspace]) {
      expect(() => withDeviceAuthority(handle, memoryDb())).toThrow(
        new DomainError('База уже связана с другим личным контуром'),
      );
    }
  });

  it('marks every team and consent setting as personal', () => {
    // Nothing is sorted here, so `settingsThatAre` must also list the keys in the order of
    // `SETTING_KEYS`.
    expect(SETTING_KEYS.filter(isDeviceSetting)).toEqual(settingsThatAre('personal'));
  });
});
