/*
 * Checks how keystrokes on their way to a terminal become known command lines, and what the
 * tracker then does with Claude Code and Codex starts. Chunks go through `send`, which gathers
 * what would reach the program, while the tracker's callbacks fill lists that are emptied before
 * each test. A Claude start whose line is fully known is retyped with a conversation id; Codex
 * lines pass unchanged and are just reported. The later tests read state back instead: pending
 * input, whether a person has typed, and which command was last entered.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { DetectedCliSession } from '../../../shared/agent-links'
import { CLISessionTracker } from './cli-session-tracker'
import { commandAtPrompt } from './typed-command'

/**
 * Its third group starts with `c`, so it can't match the version 4 pattern that new ids are held
 * to below.
 */
const ID = '01234567-89ab-cdef-0123-456789abcdef'
/**
 * The markers a terminal puts around pasted text in bracketed paste mode; an Enter between them
 * belongs to the text and submits nothing.
 */
const PASTE_START = '\x1b[200~'
const PASTE_END = '\x1b[201~'

let isAtPrompt: ReturnType<typeof vi.fn<(terminalId: string, line: string) => Promise<boolean>>>
let tracker: CLISessionTracker
let detected: DetectedCliSession[]
let codexStarts: string[]
let codexResumes: [id: string, baseCommand: string][]

beforeEach(() => {
  isAtPrompt = vi.fn(async () => true)
  tracker = new CLISessionTracker({ isAtPrompt })
  // `cx` hides just the program and options, `again` hides the resume and its id too. The resume
  // tests need both, as only the first can be reported with a base command.
  tracker.setAliases(
    new Map([
      ['cldy', 'claude --dangerously-skip-permissions'],
      ['cx', 'codex --yolo'],
      ['again', `codex resume ${ID}`],
    ]),
  )
  detected = []
  codexStarts = []
  codexResumes = []
  // The callbacks look the lists up when they run, so a test may put a new list in place halfway.
  tracker.onSessionDetected = session => detected.push(session)
  tracker.onCodexStarted = (_, command) => codexStarts.push(command)
  tracker.onCodexResumed = (_, id, baseCommand) => codexResumes.push([id, baseCommand])
})

/** Sends chunks as a terminal host does and answers what reaches the program, also after a wait. */
async function send(...chunks: string[]): Promise<string> {
  let reached = ''
  for (const chunk of chunks) {
    // A true result means that the tracker has taken the chunk over and hands on what is due
    // through the callback, maybe later. Otherwise the caller has to forward it, or the key would
    // be lost.
    const taken = tracker.processInput('t', chunk, data => {
      reached += data
    })
    if (!taken) reached += chunk
  }
  // Enter can wait for the promise of `isAtPrompt`. `setImmediate` runs after settled promises
  // have been handled, so what was held back is in `reached` by now.
  await new Promise(resolve => setImmediate(resolve))
  return reached
}

/**
 * One chunk a character: several characters in one chunk would count as a paste without markers,
 * and the line would no longer be known.
 */
const keys = (text: string) => [...text]

describe('a Claude Code start typed key by key', () => {
  test.each([
    ['claude', 'claude'],
    ['claudw\x7fe ', 'claude'],
    ['cldy', 'cldy'],
    ['cd x && claude', 'cd x && claude'],
    ["claude 'fix && test'", "claude 'fix && test'"],
    ['wrong\x03claude', 'claude'],
    ['wrong\x15claude', 'claude'],
    ['vim a\rclaude', 'claude'],
  ])('%j gets a conversation id', async (typed, line) => {
    const reached = await send(...keys(typed), '\r')
    const id = detected[0]?.cliSessionId
    expect(detected).toEqual([
      { terminalId: 't', cliToolName: 'claude', cliSessionId: id, baseCommand: line },
    ])
    expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/)
    // The typed keys have already reached the shell when Enter comes. Ctrl+U therefore clears the
    // line, and the whole command is typed again with its id: `claude` becomes `claude\x15claude
    // --session-id <id>\r`.
    expect(reached).toBe(`${typed}\x15${line} --session-id ${id}\r`)
  })

  test.each([
    `claude --resume ${ID}`,
    `claude --resume=${ID}`,
    'claude -p x',
    'claude mcp',
    'claude --help',
    'claude -- hi',
    'claude # later',
    'claude | tee log',
    'claude &',
    'claude \\',
    'git commit -m "first && claude second"',
    'echo claude',
  ])('%j passes unchanged', async line => {
    expect(await send(...keys(line), '\r')).toBe(`${line}\r`)
    expect(detected).toEqual([])
    // The text alone rules these lines out, so the screen isn't even asked.
    expect(isAtPrompt).not.toHaveBeenCalled()
  })

  test('the same word typed into another program stays as it is', async () => {
    isAtPrompt.mockResolvedValue(false)
    expect(await send(...keys('claude\rcodex\r'))).toBe('claude\rcodex\r')
    expect([detected, codexStarts]).toEqual([[], []])
    // One question for each Enter: the text looks like a start both times, and only the screen
    // tells that another program is reading it.
    expect(isAtPrompt).toHaveBeenCalledTimes(2)
  })
})

describe('a line that single keys do not tell whole', () => {
  test.each<[what: string, chunks: string[]]>([
    ['paste', [`${PASTE_START}cd /tmp && ${PASTE_END}`, ...keys('claude')]],
    ['paste without markers', ['cd /tmp && ', ...keys('claude')]],
    ['paste in pieces', [PASTE_START, ...keys('claude'), PASTE_END]],
    ['Tab', [...keys('cd fo\t && claude')]],
    ['Ctrl+W', [...keys('claude x\x17\x7f')]],
    ['cursor keys', [...keys('laude'), '\x1b[D', '\x1b[D', 'c', ...keys('claude')]],
    ['history', ['\x1b[A', ...keys('claude')]],
    ['a letter outside ASCII', [...keys('é\x7fclaude')]],
    ['Escape before Enter', [...keys('claude'), '\x1b']],
    ['Ctrl+U inside the line', [...keys('xx'), '\x1b[D', '\x15', ...keys('claude')]],
  ])('passes Enter on after %s, and the next line is known again', async (_, chunks) => {
    // Retyping a line that is known in part could destroy the rest. With `xx`, cursor left and
    // Ctrl+U, one `x` stays behind the cursor, so the shell holds `claudex` where the keys suggest
    // `claude`.
    expect(await send(...chunks, '\r')).toBe(`${chunks.join('')}\r`)
    expect(detected).toEqual([])
    await send('\r', ...keys('claude\r'))
    expect(detected).toHaveLength(1)
  })

  test('Ctrl+U after a paste begins a known line', async () => {
    // Here the cursor is at the end, so Ctrl+U removes all of the paste and what follows is the
    // whole line.
    await send('cd /tmp && ', '\x15', ...keys('claude\r'))
    expect(detected).toHaveLength(1)
  })

  test('Alt+Enter adds a line to the command instead of submitting it', async () => {
    expect(await send(...keys('claude'), '\x1b\r', ...keys('claude\r'))).toBe('claude\x1b\rclaude\r')
    expect(detected).toEqual([])
  })
})

// An id is 36 characters long, hence 36 backspaces before the new one is typed. A searched line
// gets Ctrl+E first, which moves to its end. The trailing `x` must come out after Enter although
// it was sent while the tracker was still waiting.
test.each([
  ['a line from the history', false, true, /^\x7f{36}[\da-f-]{36}\rx$/],
  ['one that is searched for', true, true, /^\x05\x7f{36}[\da-f-]{36}\rx$/],
  ['one that an editor keeps', false, false, /^\x7f{36}\rx$/],
])('%s gets a new id in place of a used one', async (_, isSearched, canErase, reached) => {
  const text = `claude --session-id ${ID}`
  // Without `canErase`, the screen goes on confirming just the old line, as if the backspaces had
  // changed nothing. No new id may be typed then, and nothing is detected.
  const isAtPrompt = async (_: string, line: string) => canErase || line === text
  tracker = new CLISessionTracker({ isAtPrompt, usedCommand: () => ({ text, id: ID, isSearched }) })
  tracker.onSessionDetected = session => detected.push(session)
  const typed = await send('\x1b[A', '\r', 'x')
  expect(typed.slice('\x1b[A'.length)).toMatch(reached)
  expect(typed).not.toContain(ID)
  const [id] = /[\da-f-]{36}/.exec(typed) ?? []
  const started = { terminalId: 't', cliToolName: 'claude', cliSessionId: id, baseCommand: 'claude' }
  expect(detected).toEqual(canErase ? [started] : [])
})

test("a terminal's own replies do not disturb the line, whole or in pieces", async () => {
  // Focus, cursor position, colour and device replies arrive on the same path as keys. The cursor
  // position is split over two chunks, so its `40R` must not be taken for typed text.
  await send(
    'c',
    '\x1b[I',
    'l',
    '\x1b[12;',
    '40R',
    'a',
    '\x1b]11;rgb:0/0/0\x1b\\',
    'u',
    '\x1b[?1;2c',
    'd',
    'e',
    '\r',
  )
  expect(detected).toHaveLength(1)
  await send('\x1b[12;')
  // A reply that has begun but not ended adds no text, yet leaves open what is pending.
  expect(tracker.getPendingInput('t')).toEqual({ text: '', uncertain: true })
})

test('replies alone are no input from a person', async () => {
  await send('\x1b[I', '\x1b[1;1R', '\x1bP>|term\x1b\\', '\x1b[?2026;2$y')
  expect(tracker.hasReceivedInput('t')).toBe(false)
  expect(tracker.getPendingInput('t')).toEqual({ text: '', uncertain: false })
  await send('l')
  expect(tracker.hasReceivedInput('t')).toBe(true)
  tracker.cleanup('t')
  expect(tracker.hasReceivedInput('t')).toBe(false)
})

// In `codex -m exec` the word is the value of `-m` and not a subcommand, so it still counts as a
// start. What is reported is the line as typed, with its alias.
test.each([
  ['codex', true],
  ['codex -m o3', true],
  ["codex 'fix'", true],
  ['cd x && cx', true],
  ['codex -m exec', true],
  ['codex exec', false],
  [`codex resume ${ID}`, false],
  ['codex --help', false],
  ['codexx', false],
])('typing %j reports a Codex start: %j', async (line, reported) => {
  expect(await send(...keys(line), '\r')).toBe(`${line}\r`)
  expect(codexStarts).toEqual(reported ? [line] : [])
})

// The base command is the typed line without `resume` and the id; what stands before and after
// stays, quotes included. A prompt behind the id, or an id that only the alias holds, gives no
// report.
test.each<[line: string, baseCommand: string | null]>([
  [`codex resume ${ID}`, 'codex'],
  [`cd "a b" && codex --yolo resume ${ID} -m "o3"`, 'cd "a b" && codex --yolo -m "o3"'],
  [`cx resume ${ID}`, 'cx'],
  ['again', null],
  [`codex resume ${ID} 'prompt'`, null],
  ['codex resume', null],
])('the Codex resume %j is reported, typed or pasted', async (line, baseCommand) => {
  const expected = baseCommand === null ? [] : [[ID, baseCommand]]
  await send(...keys(line), '\r')
  expect(codexResumes).toEqual(expected)
  codexResumes = []
  await send(`${PASTE_START}${line}${PASTE_END}`, '\r')
  expect(codexResumes).toEqual(expected)
})

// Enter inside a paste becomes a line break in the text, but Ctrl+C gets out of a paste that was
// never ended, so the later `c\r` is submitted. One backspace takes a whole emoji. Of 16,385
// characters the last 16,384 are kept, and the text is uncertain from then on.
test.each<[chunks: string[], text: string, uncertain: boolean]>([
  [['ab', 'c'], 'abc', false],
  [['ab\r', 'c'], 'c', false],
  [['ab', '\x7f'], 'a', false],
  [[`${PASTE_START}a\rb${PASTE_END}`], 'a\nb', true],
  [[PASTE_START, 'a\r', 'b', '\x03', 'c\r'], '', false],
  [['ab', '\x15', 'c'], 'c', true],
  [['ab', '\x1b[D'], 'ab', true],
  [['ab', '\t'], 'ab', true],
  [['a😀', '\x7f'], 'a', false],
  [[`x${'y'.repeat(16_384)}`], 'y'.repeat(16_384), true],
])('after %j something is still pending', async (chunks, text, uncertain) => {
  await send(...chunks)
  expect(tracker.getPendingInput('t')).toEqual({ text, uncertain })
})

test('a command of ours gets its conversation id before it is typed', () => {
  expect(tracker.rewriteCommand(' claude --model opus ')).toEqual({
    command: expect.stringMatching(/^claude --model opus --session-id [0-9a-f-]{36}$/),
    cliSessionId: expect.any(String),
    cliToolName: 'claude',
    baseCommand: 'claude --model opus',
  })
  expect(tracker.rewriteCommand('npm start')).toBeNull()
})

test.each([
  ['typed whole', ['work --fast\r'], '$ ', 'work --fast'],
  ['from the history', ['\x1b[A', '\r'], '$ work --fast', 'work --fast'],
  [
    'from the history, behind a prompt that goes on',
    ['\x1b[A', '\r'],
    '➜  shop git:(main) work --fast',
    'work --fast',
  ],
  ['from the history, with more behind it', ['\x1b[A', ' -x', '\r'], '$ work --fast -x', 'work --fast -x'],
  ['not all drawn yet', ['\x1b[A', ' -x', '\r'], '$ work --fast -', ''],
  ['typed while its prompt changed', ['work --fast\r'], '➜  shop git:(main) ✗ work --fast', 'work --fast'],
  ['behind a key for another program', ['q', 'work --fast\r'], '$ work --fast', 'work --fast'],
  ['behind keys for another program', ['\x1b[A', 'q', 'clear; claude\r'], '$ clear; claud', ''],
])('a command that was %s', (_case, chunks, before, command) => {
  // `before` stands for the screen left of the cursor at Enter. Where it lags behind the keys, as
  // with `-` drawn for ` -x`, the expected answer is empty rather than a cut command.
  const screens = {
    inputLine: () => ({ before, after: '' }),
    bracketedPaste: () => true,
    hasAtPrompt: (_: string, line: string) => before.endsWith(line) || null,
  }
  tracker = new CLISessionTracker({
    isAtPrompt,
    commandAtPrompt: (...line) => commandAtPrompt(screens, ...line),
    // Gives the prompt alone. For the row with `✗` it stops after `(main) `, so the prompt noted
    // differs from the one on the screen. A row whose `before` begins with neither prompt would
    // throw here.
    beforeCursor: () => /^(?:➜.*\) |\$ )/.exec(before)![0],
  })
  // What came before it started nothing.
  for (const chunk of ['less long\r', ...chunks]) tracker.processInput('t', chunk, () => {})
  expect(tracker.enteredBefore('t', Date.now())).toBe(command)
})

test('a Claude Code that is typed ahead of the prompt doesn’t come from the pager before it', () => {
  // Only the pager's own command is ever confirmed. `/word` therefore leaves it as the last one
  // entered, while `qclaude --fast` must clear it, or the new start would be put down to `less
  // long`.
  const commandAtPrompt = (_id: string, typed: string) => (typed === 'less long' ? typed : null)
  tracker = new CLISessionTracker({ isAtPrompt, commandAtPrompt })
  const typed = () => tracker.enteredBefore('t', Date.now())
  for (const chunk of ['less long\r', '/word\r']) tracker.processInput('t', chunk, () => {})
  expect(typed()).toBe('less long')
  tracker.processInput('t', 'qclaude --fast\r', () => {})
  expect(typed()).toBe('')
})
