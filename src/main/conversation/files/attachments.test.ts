/*
 * Runs the attachment store on real files, with a new temporary folder for each test. `save` boils
 * a result down to one string, the path or the reason for a refusal, so a test can compare either
 * directly.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  attachmentsIn,
  chatAttachmentRoot,
  MAX_ATTACH_BYTES,
  readChatAttachmentImage,
  saveChatAttachment,
} from './attachments'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'attachments-'))
})
afterEach(() => {
  // `tmpdir()` reads TMPDIR anew, so a stub left in place would send the next `mkdtempSync` into a
  // folder that is gone.
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const bytes = (...values: number[]) => Uint8Array.from(values)
const save = async (name: string, content: unknown = bytes(1, 2)) => {
  const result = await saveChatAttachment(folder, name, content)
  return result.status === 'attached' ? result.path : result.reason
}

// '.bashrc' splits into '' and 'bashrc', so it counts as an extension. 'toolongname' has 11
// characters where 8 are allowed, and 'b c' has a space.
test.each([
  ['Shot.PNG', '.png'],
  ['a.tar.gz', '.gz'],
  ['.bashrc', '.bashrc'],
  ['pasted', ''],
  ['a.toolongname', ''],
  ['a.b c', ''],
])('stores %s with an ending that is safe', async (name, ending) => {
  expect((await save(name)).slice(folder.length)).toMatch(
    new RegExp(`^/\\d{4}-\\d\\d-\\d\\d/\\d{13}-[0-9a-f]{8}${ending.replace('.', '\\.')}$`),
  )
})

test('only the person can read what is stored, and every file is whole', async () => {
  const whole = bytes(1, 2, 3, 4)
  // The view covers bytes 2 and 3 of a buffer of four. Storing its whole buffer would write 1 and
  // 4 as well.
  const path = await save('a.bin', whole.subarray(1, 3))
  expect([...readFileSync(path)]).toEqual([2, 3])
  expect([statSync(path).mode & 0o777, statSync(dirname(path)).mode & 0o777]).toEqual([0o600, 0o700])
  expect([...readFileSync(await save('a.bin', whole.buffer))]).toEqual([1, 2, 3, 4])

  expect(await save('a', 'text')).toBe('unreadable')
  expect(await save('a', new ArrayBuffer(MAX_ATTACH_BYTES + 1))).toBe('too_large')
  // A plain file in place of the root makes `mkdir` fail, which must come back as a rejection and
  // not be thrown.
  writeFileSync(join(folder, 'file'), '')
  expect(await saveChatAttachment(join(folder, 'file'), 'a', bytes(1))).toMatchObject({
    message: expect.stringMatching(/^Could not store the file: .+/),
  })
})

test('finds the stored files that drafts name', async () => {
  const files = [await save('a.png'), await save('pasted')]
  // The second name has no extension, and the full stop after it must not be taken for the start
  // of one. '/tmp/a.png' lacks the dated form and is passed over.
  const drafts = { 'chat:a': { text: `See "@${files[0]}", and\n@${files[1]}.` }, 'chat:b': '/tmp/a.png' }
  expect(attachmentsIn(folder, JSON.stringify(drafts))).toEqual(files)
})

test('reads pictures back, and nothing from elsewhere', async () => {
  const read = (path: string) => readChatAttachmentImage(folder, path)
  // AQI= is base64 for the bytes 1 and 2, which `save` writes by default.
  expect(await read(await save('a.jpg'))).toBe('data:image/jpeg;base64,AQI=')
  expect(await read(await save('a.svg'))).toBeNull()
  expect(await read(await save('a.png', bytes()))).toBeNull()
  const secret = mkdtempSync(join(tmpdir(), 'elsewhere-'))
  writeFileSync(join(secret, 'a.png'), 'x')
  // The link itself lies in the folder. Only its resolved path shows that the picture doesn't.
  symlinkSync(join(secret, 'a.png'), join(folder, 'link.png'))
  expect(await read(join(folder, 'link.png'))).toBeNull()
  expect(await read(join(secret, 'a.png'))).toBeNull()
  expect(await read('a.png')).toBeNull()
  rmSync(secret, { recursive: true })
})

test('a shared folder that others could read or change is not used as it is', () => {
  vi.stubEnv('TMPDIR', folder)
  const shared = join(folder, 'orvane-chat')
  const own = join(folder, 'own')
  expect(chatAttachmentRoot(own)).toBe(shared)
  // The folder belongs to this user, so its mode is tightened and it stays in use.
  chmodSync(shared, 0o777)
  expect(chatAttachmentRoot(own)).toBe(shared)
  expect(statSync(shared).mode & 0o777).toBe(0o700)

  rmSync(shared, { recursive: true })
  mkdirSync(join(folder, 'theirs'))
  // `lstatSync` sees the link and not the folder behind it, so the shared place is turned down.
  symlinkSync(join(folder, 'theirs'), shared)
  expect(chatAttachmentRoot(own)).toBe(join(own, 'orvane-chat'))
  // With another user id the new folder looks like somebody else's, though it is a real one.
  vi.spyOn(process, 'getuid').mockReturnValue(12345)
  rmSync(shared)
  mkdirSync(shared)
  expect(chatAttachmentRoot(own)).toBe(join(own, 'orvane-chat'))
  vi.restoreAllMocks()
})
