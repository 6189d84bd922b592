/*
 * Checks that the notification of an ended task is read from its tags, that its status and title
 * are derived from them, and that other text gives null. The notification helper pads the values
 * and the whole text with whitespace, so the cases cover the trimming as well.
 */
import { expect, test } from 'vitest'
import { decodeXmlEntities, subagentTitle, taskNotification } from './task-notification'

const notification = (elements: Record<string, string>) =>
  ` <task-notification>\n${Object.entries(elements)
    .map(([name, value]) => `<${name}> ${value} </${name}>\n`)
    .join('')}</task-notification>\n`

const shell = { 'task-id': 'b_1-x', status: 'completed', summary: 'Background command &quot;ls&quot; ended' }

test('a notification reads as what happened to its task', () => {
  expect(taskNotification(notification(shell))).toEqual({
    taskId: 'b_1-x',
    toolUseId: undefined,
    status: 'completed',
    summary: 'Background command "ls" ended',
    result: '',
    agent: false,
  })
  // The result runs to its last closing tag, so the one quoted inside stays part of the answer.
  expect(
    taskNotification(
      notification({
        ...shell,
        'tool-use-id': 'toolu_1',
        summary: 'Agent "Look" failed',
        result: 'a &lt;result&gt; </result> b',
      }),
    ),
  ).toMatchObject({ toolUseId: 'toolu_1', agent: true, result: 'a <result> </result> b' })
})

// Any status but completed, failed and error reads as cancelled.
test.each([
  ['failed', 'failed'],
  ['error', 'failed'],
  ['killed', 'cancelled'],
])('status %s is shown as %s', (status, shown) => {
  expect(taskNotification(notification({ ...shell, status }))?.status).toBe(shown)
})

test.each([
  ['other words', 'done'],
  ['words around it', `see${notification(shell)}`],
  ['no summary', notification({ 'task-id': 'b1', status: 'completed' })],
  ['no status', notification({ 'task-id': 'b1', summary: 's' })],
  ['an id that is a path', notification({ ...shell, 'task-id': '../b1' })],
])('no notification: %s', (_, text) => {
  expect(taskNotification(text)).toBeNull()
})

// The title runs to the last quote of the summary's first line. In the second row that is the
// opening quote itself, so the title comes out empty and the task's id replaces it.
test.each([
  ['Agent "Find "x" here" completed\nsee "log"', 'Find "x" here'],
  ['Agent "never closed', 'id'],
])('%s is titled %s', (summary, title) => {
  const read = taskNotification(notification({ ...shell, 'task-id': 'id', summary }))
  expect(read && subagentTitle(read)).toBe(title)
})

test('entities stand for their characters', () => {
  expect(decodeXmlEntities('&AMP;&lt;&#65;&#x1F600;&apos;')).toBe("&<A😀'")
  const unknown = '&#0;&#x110000;&nbsp;&amp'
  expect(decodeXmlEntities(unknown)).toBe(unknown)
  // Replaced text isn't read again, or this would end up as a bare less-than sign.
  expect(decodeXmlEntities('&amp;lt;')).toBe('&lt;')
})
