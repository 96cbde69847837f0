/*
 * Runs TemplateUpload against an in-memory database and a set that plays the phone's files. The
 * tests go through pick, map and preview, then save or close at awkward moments, and compare which
 * blanks and which files are left. The rule behind them is that a copied file ends up either owned
 * by a blank or deleted.
 */
import {describe, expect, it, vi} from 'vitest';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {ACT_MAPPING} from '../../../tests/workbooks/act';
import {canSave, TemplateUpload} from './template-upload';
import {deleteTemplate, listTemplates, saveTemplate} from './templates';

function open({replacing = false} = {}) {
  const db = memoryDb();
  const deps = fixedDeps('2026-04-05T09:00:00.000Z');
  // Holds the files that exist now; in the replacing case it starts with the stored blank's own
  // file.
  const files = new Set(replacing ? ['old'] : []);
  if (replacing)
    saveTemplate(db, {name: 'КС-2', source_file_uri: 'old', mapping: ACT_MAPPING}, deps);
  // Numbers the copies, so that a test can tell the file of a second pick from the first.
  let copies = 0;
  const services = {
    pickDocuments: vi.fn(() => Promise.resolve([{uri: 'picked', name: 'Акт.XLSX'}])),
    keepFile() {
      copies += 1;
      files.add(`copy ${copies}`);
      return Promise.resolve(`copy ${copies}`);
    },
    deleteFile: (uri?: string | null) => void files.delete(uri ?? ''),
    templateMap: vi.fn(() => Promise.resolve({mapping: ACT_MAPPING, confidence: 0.9})),
    shareCustomXlsx: vi.fn(() => Promise.resolve()),
    tell: vi.fn(),
    showError: vi.fn(),
  };
  const upload = new TemplateUpload(db, listTemplates(db)[0] ?? null, deps, services);
  // The full way to a state that can be saved: canSave wants a preview, and preview wants a
  // proposal.
  async function tryOut() {
    await upload.pick();
    await upload.map();
    await upload.preview();
  }
  const kept = () => ({
    blanks: listTemplates(db).map(({name, source_file_uri}) => `${name}: ${source_file_uri}`),
    files: [...files],
  });
  return {db, deps, upload, services, tryOut, kept};
}

describe('a blank on its way in', () => {
  it('is saved once, and its file outlives the screen and a later pick', async () => {
    const {upload, tryOut, kept} = open();
    await tryOut();
    upload.save();
    // The first save ends the upload, so this one, the pick and the close do nothing more;
    // otherwise close would delete a file that the blank now owns.
    upload.save();
    await upload.pick();
    upload.close();
    expect(kept()).toEqual({blanks: ['Акт: copy 1'], files: ['copy 1']});
  });

  it.each(['pick', 'map'] as const)('is not saved during or after another %s', async step => {
    const {upload, tryOut, kept} = open();
    await tryOut();
    // Not awaited: the step marks itself busy before its first await, so the save on the next line
    // is refused. Afterwards it is refused because a new pick or mapping clears the preview.
    const running = upload[step]();
    upload.save();
    await running;
    upload.save();
    expect(kept()).toEqual({blanks: [], files: [step === 'pick' ? 'copy 2' : 'copy 1']});
  });

  it('leaves no copy behind, not even one that arrives after the screen has gone', async () => {
    const {upload, kept} = open();
    await upload.pick();
    // Still waiting for the picker when close deletes copy 1. Its own copy 2 is made later and has
    // to be deleted by the pick itself.
    const late = upload.pick();
    upload.close();
    await late;
    expect(kept().files).toEqual([]);
  });

  it('stays as it was after a wrong file or a failed request', async () => {
    const {upload, services, tryOut} = open();
    await tryOut();
    const before = upload.state();
    services.pickDocuments.mockResolvedValue([{uri: 'picked', name: 'Акт.xls'}]);
    services.templateMap.mockRejectedValue(new Error('Нет связи'));
    await upload.pick();
    await upload.map();
    expect(services.tell).toHaveBeenCalledWith(
      'Ошибка',
      expect.stringContaining('Нужен файл Excel'),
    );
    expect(services.showError).toHaveBeenCalledOnce();
    // Equal but not the same object, since going busy and back makes new states.
    expect(upload.state()).toEqual(before);
    expect(canSave(before)).toBe(true);
  });

  it('takes the place of the old file', async () => {
    const {upload, tryOut, kept} = open({replacing: true});
    await tryOut();
    upload.save();
    // The blank keeps its name КС-2 rather than taking Акт from the picked file, and the file it
    // had is deleted.
    expect(kept()).toEqual({blanks: ['КС-2: copy 1'], files: ['copy 1']});
  });

  it('is deleted when the blank that it should replace is gone', async () => {
    const {db, deps, upload, tryOut, kept} = open({replacing: true});
    await tryOut();
    deleteTemplate(db, upload.replaced!.id, deps);
    // The raise comes before the upload counts as over, so close still deletes the new copy. The
    // old file stays, because deleteTemplate never touches files.
    expect(() => upload.save()).toThrow('Бланк уже удалён');
    upload.close();
    expect(kept().files).toEqual(['old']);
  });
});
