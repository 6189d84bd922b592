import { expect, test } from 'vitest'
import { toldWords } from './own-words'
import type { ToolPart } from './turns'

const REFUSED = "The user doesn't want to proceed with this tool use. The tool use was rejected."

test('finds what a person told the agent in place of allowing a call', () => {
  const call = (output: string, error?: true): ToolPart => ({
    kind: 'tool',
    name: 'ExitPlanMode',
    summary: '',
    input: '',
    output,
    ...(error && { error }),
  })
  const told = `${REFUSED} To tell you how to proceed, the user said:\nFirst the server,\nthen the tests`
  expect(toldWords([call(told, true), call(REFUSED, true), call(told)])).toEqual([
    'First the server,\nthen the tests',
  ])
})
