/*
 * Has a scripted agent run a tool and name files, then asks for pictures, outputs and paths
 * through the chat, before and after the conversation names them.
 */
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { startChats } from '../test-chat'
import { saveChatAttachment } from './attachments'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

const PICTURE = 'iVBORw0KGgoAAAANSUhEUg=='

test('a chat reaches the files that its conversation names, and no others', async () => {
  const { chats, folder, open } = startChats()
  // The path comes after 5000 characters, so it counts as named only once `getToolOutput` has read
  // the output whole.
  const output = `${'x'.repeat(5000)} src/late.ts`
  const { id, shows } = await open(
    'claude',
    `for (;;) {
      hear(await agent.message())
      agent.files.run('make', ${JSON.stringify(output)}, '${PICTURE}')
      agent.answer('See notes/a.md')
    }`,
  )
  const attached = await saveChatAttachment(join(folder, 'orvane-chat'), 'a.png', new Uint8Array([1]))
  const path = attached.status === 'attached' ? attached.path : ''
  // Refused, because no message names the file yet. Asking also leaves a recent list of paths
  // without it, which the same question below has to get past.
  expect(await chats.getImage(id, `attachment:${path}`)).toBeNull()
  await chats.send(id, `Look @${path}`)
  await shows({ totalTurns: 2 })
  // A question of a moment ago doesn't hide what was named since.
  expect(await chats.getImage(id, `attachment:${path}`)).toBe('data:image/png;base64,AQ==')

  const { turns } = await chats.getConversation(id)
  const [tool] = turns[1]!.parts
  if (tool?.kind !== 'tool') throw new Error('No tool call')
  expect(await chats.getImage(id, tool.images![0]!.ref)).toBe(`data:image/png;base64,${PICTURE}`)

  const named = async () => [...(await chats.mentionedPaths(id)).paths].toSorted()
  expect(await named()).toEqual([join(folder, 'notes/a.md'), path].toSorted())
  expect(await chats.getToolOutput(id, tool.output_ref!)).toBe(output)
  expect(await named()).toContain(join(folder, 'src/late.ts'))
  expect(await chats.getToolOutput(id, 'gone')).toBeNull()

  // Forgetting drops the paths gathered from whole outputs, so the late one is no longer named.
  chats.forget(id)
  expect(await named()).not.toContain(join(folder, 'src/late.ts'))
})
