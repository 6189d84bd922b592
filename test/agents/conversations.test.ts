import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { BackgroundTaskReader } from '../../src/main/transcript/background-tasks'
import { TranscriptReader } from '../../src/main/transcript/transcript-reader'
import type { ConversationTurn, TurnPart } from '../../src/shared/conversation/turns'
import { agyFiles } from './agy-files.mjs'
import { claudeFiles } from './claude-files.mjs'
import { codexFiles } from './codex-files.mjs'
import { opencodeFiles } from './opencode-files.mjs'

const ID = '0a1b2c3d-0000-4000-8000-000000000001'
const PICTURE = 'iVBORw0KGgoAAAANSUhEUg=='

/**
 * Set anew before each test, so it may be used only inside functions that run during a test, not
 * while the table of cases is built.
 */
let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'agents-'))
  vi.stubEnv('CLAUDE_CONFIG_DIR', folder)
  vi.stubEnv('CODEX_HOME', folder)
  vi.stubEnv('ANTIGRAVITY_APP_DATA_DIR', folder)
  vi.stubEnv('OPENCODE_DB', join(folder, 'opencode.db'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

function newReader(): TranscriptReader {
  // OpenCode's data is a database file, the others' is a folder.
  return new TranscriptReader({
    data: agent => (agent === 'opencode' ? join(folder, 'opencode.db') : folder),
    relocateMs: 0,
  })
}

/** Each turn as one line. */
const outline = (turns: readonly ConversationTurn[]) =>
  turns.map(({ role, parts }) => [role === 'user' ? '>' : '<', ...parts.map(words)].join(' | '))

function words(part: TurnPart): string {
  if (part.kind === 'tool') {
    // A tool call reads as name(summary) output, for example "bash(make) ok [picture]" when its
    // result has an image.
    return `${part.name}(${part.summary}) ${part.output}${part.images ? ' [picture]' : ''}`
  }
  if (part.kind === 'task_result') return part.tasks.map(task => `${task.title}: ${task.result}`).join()
  // Parts without text show their kind, so a picture in a prompt becomes [image].
  return 'text' in part ? part.text : `[${part.kind}]`
}

test.each([
  {
    agent: 'claude' as const,
    // A function, because the writer looks up its folder when it is made, and the variables are
    // stubbed only just before the test. The first line of begun is the state after the first
    // prompt, the whole list that after the tools have run.
    open: () => claudeFiles(ID),
    begun: [
      '> | [image] | Mend it',
      '> | Look around: All well',
      '< | Bash(make) ok [picture] | Edit(a.ts) The file a.ts has been updated. | ' +
        'Agent(Look around) Async agent launched successfully.',
    ],
    compacted: ['> | So far'],
  },
  {
    agent: 'codex' as const,
    // This writer makes its own id, and its run() takes no picture, so none is expected in the
    // output.
    open: () => codexFiles(undefined),
    begun: [
      '> | Mend it',
      '< | exec_command(make) ok | apply_patch(a.ts) Exit code: 0\nSuccess. | spawn_agent(spawn_agent) All well',
    ],
    compacted: [],
  },
  {
    agent: 'agy' as const,
    // This writer has neither delegate nor compact. The optional calls below skip them, and
    // nothing is expected for either.
    open: () => agyFiles(ID),
    begun: ['> | Mend it', '< | run_command(make) ok | replace_file_content(a.ts) The file was changed.'],
    compacted: [],
  },
  {
    agent: 'opencode' as const,
    open: () => opencodeFiles(undefined),
    begun: [
      '> | [image] | Mend it',
      '< | bash(make) ok [picture] | edit(a.ts) Edit applied successfully. | task(Look around) All well',
    ],
    compacted: ['> | So far'],
  },
])('what $agent writes reads back as it grows', ({ agent, open, begun, compacted }) => {
  const writer = open()
  const reader = newReader()
  const shown = () => {
    const read = (by: TranscriptReader) =>
      by.read('s', agent, writer.conversationId(), process.cwd())?.turns ?? []
    const turns = read(reader)
    // The long-lived reader has followed the conversation as it grew, the new one reads it from
    // the start. Both must come to the same turns, whatever was read before.
    expect(turns).toEqual(read(newReader()))
    return outline(turns)
  }

  writer.start()
  expect(shown()).toEqual([])
  writer.message('Mend it', PICTURE)
  expect(shown()).toEqual(begun.slice(0, 1))
  writer.run('make', 'ok', PICTURE)
  writer.edit('a.ts', 'old', 'new')
  writer.delegate?.('Look around', 'All well')
  expect(shown()).toEqual(begun)

  // Half a record, or for OpenCode an open transaction, must change nothing that is shown. The
  // answer appears only when the rest is there.
  const finishAnswer = writer.beginAnswer('Wieder heil ✓')
  expect(shown()).toEqual(begun)
  finishAnswer()
  // The answer joins the agent's last turn as one more part and doesn't begin a turn of its own.
  const answered = [...begun.slice(0, -1), `${begun.at(-1)} | Wieder heil ✓`]
  expect(shown()).toEqual(answered)

  writer.message('Now the tests')
  writer.answer('Which?')
  expect(shown()).toEqual([...answered, '> | Now the tests', '< | Which?'])
  // Nothing is checked until the next prompt, because going back takes effect in what is read only
  // once the person writes on. Then "Now the tests" and its answer "Which?" must both be gone.
  writer.goBack()
  writer.message('Now all tests')
  writer.answer('Done.')
  const corrected = [...answered, '> | Now all tests', '< | Done.']
  expect(shown()).toEqual(corrected)
  writer.compact?.('So far')
  writer.message('Thanks')
  expect(shown()).toEqual([...corrected, ...compacted, '> | Thanks'])
  writer.end()
})

test("Claude Code's subagents are listed with their end", () => {
  const writer = claudeFiles(ID)
  // No start() is needed, as the first message makes the transcript and its folder.
  writer.message('Mend it')
  writer.delegate!('Look around', 'All well')
  const [transcript] = newReader().locate('claude', ID)
  expect(new BackgroundTaskReader().read(transcript!)).toMatchObject([
    { kind: 'agent', title: 'Look around', agent: 'Explore', status: 'completed' },
  ])
})

test('two OpenCodes write into one store in the same millisecond', () => {
  // With the clock standing still, both writers give their messages the same time, and only the
  // random part of the ids keeps the rows apart.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now())
  const writers = [opencodeFiles(undefined), opencodeFiles(undefined)]
  for (const writer of writers) writer.message('Mend it')
  const conversations = writers.map(writer => {
    // The id is taken before end() closes the database. The first conversation is read while the
    // second writer still has the store open.
    const id = writer.conversationId()
    writer.end()
    return outline(newReader().read('s', 'opencode', id, folder)?.turns ?? [])
  })
  expect(conversations).toEqual([['> | Mend it'], ['> | Mend it']])
})
