/*
 * Checks that relations, checklists and folders are the same in two windows, are announced before
 * a call is answered, and survive a kill. Both windows write at the same time and note each list
 * they are sent in `heard`. The second half damages the stored file and starts the application
 * again on the same user data.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { TestApplication } from './application'

/** What the pages note of the lists that they are sent. */
declare const heard: { relations: string[]; checklists: string[] }

test('two windows relate sessions and tick checklists, see the same, and find it again after a kill', async () => {
  let app = await TestApplication.start()
  const main = await app.page()
  const { workspaceId, ids } = await main.evaluate(async () => {
    const [workspace] = await api.getWorkspaces()
    // One session that exists and up to nine new ones. `ids[0]` is the one that the others are
    // related to; 1 to 8 are used by the windows.
    const ids = [workspace!.sessions[0]!.id]
    for (let more = 0; more < 9; more++) {
      const added = await api.addSession(workspace!.id, 'regular')
      if (added?.success) ids.push(added.data.id)
    }
    await api.openFullscreenTerminal(ids.slice(0, 1))
    return { workspaceId: workspace!.id, ids }
  })
  await app.until(async () => (await app.pages()).length === 2, 'the second window')
  const pages = await app.pages()
  for (const page of pages) {
    await page.waitForFunction(() => 'api' in globalThis)
    // The listeners stand before the first change, or the windows would have notes of different
    // length. Lists are kept as text, so later changes to an object can't alter a note.
    await page.evaluate(() => {
      const lists = { relations: [] as string[], checklists: [] as string[] }
      Object.assign(globalThis, { heard: lists })
      api.onSessionRelations(relations => lists.relations.push(JSON.stringify(relations)))
      api.onChecklists(checklists => lists.checklists.push(JSON.stringify(checklists)))
    })
  }
  const list = await main.evaluate(title => api.createChecklist(title), 'Release')

  /** Each window changes something of its own, over and over; answers whether each change was seen before its answer. */
  const work = (page: Page, child: number) =>
    page.evaluate(
      async (ids, child, list) => {
        let seenInTime = true
        for (let turn = 0; turn < 4; turn++) {
          // Child 1 takes the places 1, 3, 5 and 7, child 2 takes 2, 4, 6 and 8, so the windows
          // never add the same relation.
          const to = ids[child + turn * 2]!
          await api.addSessionRelation(ids[0]!, to)
          // Looks at the newest list right after the answer. The other window may have added
          // something meanwhile, but nothing is removed here, so the own change must still be in
          // it.
          seenInTime &&= heard.relations.at(-1)!.includes(to)
          await api.addChecklistItem(list!, `item of ${to}`)
          seenInTime &&= heard.checklists.at(-1)!.includes(to)
        }
        return seenInTime
      },
      ids,
      child,
      list,
    )
  expect(await Promise.all([work(pages[0]!, 1), work(pages[1]!, 2)])).toEqual([true, true])
  const [first, second] = await Promise.all(pages.map(page => page.evaluate(() => heard)))
  expect(first).toEqual(second)
  // Two windows with four relations each: one notice for each change, none merged and none
  // doubled.
  expect(first!.relations).toHaveLength(8)

  // Refused are the reverse of an existing relation, a session related to itself, an id that is
  // null, and 93 items on top of the 8 there are, which would make 101.
  const refused = await main.evaluate(
    async (ids, list) => [
      await api.addSessionRelation(ids[1]!, ids[0]!),
      await api.addSessionRelation(ids[0]!, ids[0]!),
      await api.addSessionRelation(null as unknown as string, ids[0]!),
      await api.addChecklistItem(
        list!,
        Array.from({ length: 93 }, (_, place) => `more ${place}`),
      ),
    ],
    ids,
    list,
  )
  expect(refused).toEqual([false, false, false, false])
  await main.evaluate((workspaceId, id) => api.removeSession(workspaceId, id), workspaceId, ids[8]!)

  const read = (page: Page) =>
    page.evaluate(async () => ({
      relations: await api.getSessionRelations(),
      checklists: await api.getChecklists(),
      folders: await api.getSessionFolders(),
    }))
  await main.evaluate(async id => {
    const folder = await api.createSessionFolder('This week')
    await api.moveSessionToSessionFolder(id, folder!.id)
  }, ids[1]!)
  const before = await read(main)
  // The removed session was the child of one of the 8 relations, and that one went with it.
  expect(before.relations).toHaveLength(7)
  // No orderly end, so whatever is found again was already written by then.
  await app.kill()

  const file = join(app.userData, 'config.json')
  const stored = JSON.parse(readFileSync(file, 'utf8'))
  // Entries that are no valid ones go in front of each list. Loading must drop them and keep the
  // rest as it was.
  for (const key of ['sessionRelations', 'checklists', 'sessionFolders']) stored[key].unshift(null, { id: 7 })
  writeFileSync(file, JSON.stringify(stored))
  app = await TestApplication.start({ userData: app.userData })
  expect(await read(await app.page())).toEqual(before)
  await app.dispose()
})
