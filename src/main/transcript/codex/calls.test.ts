/*
 * Pins how patches, commands, failures and question titles are read out of calls, mostly as tables
 * of input and expected result.
 */
import { expect, test } from 'vitest'
import { codexCallFailed, execSummary, onlyPatch, patchFiles, patchText, questionTitles } from './calls'

/**
 * The path with a blank and the file named twice matter to the test of `patchFiles`; the line
 * feeds matter wherever the patch stands between plain double quotes.
 */
const patch =
  '*** Begin Patch\n*** Add File: a b.ts\n+x\n*** Update File: c.ts\n*** Update File: c.ts\n*** End Patch'

// In the template row the first call passes a variable, so the search goes on to the call with a
// literal, whose escaped backtick comes out bare. The broken string holds raw line feeds, which
// JSON forbids.
test.each([
  ['the patch itself', `\n ${patch}`, patch],
  ['a script with a JSON string', `x; await tools.apply_patch( ${JSON.stringify(patch)})`, patch],
  ['a script with a template', `tools.apply_patch(patch); tools.apply_patch(\`${patch}\\\`\`)`, `${patch}\``],
  ['a broken string', `tools.apply_patch("${patch}")`, undefined],
  ['a string that never ends', 'tools.apply_patch("*** Begin Patch', undefined],
  ['another script', 'tools.apply_patch("x")', undefined],
])('the patch in %s', (_, input, expected) => {
  expect(patchText(input)).toBe(expected)
})

// The literal is taken out before `tools` is counted, so `tools.rm()` inside the patch does no
// harm, while a second call outside it does. An escaped `${` is plain text; a bare one inserts a
// value that the script's text doesn't show.
test.each([
  ['a patch that names tools', `text(await tools.apply_patch("*** Begin Patch\\n+tools.rm()"))`, true],
  ['a patch with a value in its text', `tools.apply_patch(\`${patch}\n+\\\${a}\`)`, true],
  ['a patch with a value from elsewhere', `tools.apply_patch(\`${patch}\n+\${a}\`)`, false],
  ['a patch and a command', `tools.apply_patch(\`${patch}\`); tools.exec_command({ cmd: "rm a" })`, false],
  ['no patch', 'tools.apply_patch("x")', false],
])('whether a script is nothing but its patch: %s', (_, script, isOnly) => {
  expect(onlyPatch(script) !== undefined).toBe(isOnly)
})

test('the files of a patch, each once', () => {
  expect(patchFiles(patch)).toEqual(['a b.ts', 'c.ts'])
})

// The third script has three commands: the `cmd:` inside the first string is no key, and the empty
// one is dropped, which leaves one and "+2 more".
test.each([
  ['tools.exec({ cmd: "git  status\\n" })', 'git status'],
  ['text(await tools.exec_command({"cmd":"echo hi"}))', 'echo hi'],
  [
    'a({cmd: \'echo cmd: "x"\'}); b({ cmd : `ls \\`pwd\\`` }); c({cmd:""}); d({cmd: "pwd"})',
    'echo cmd: "x" (+2 more)',
  ],
  ['tools.view(1); tools.list(); tools.view(2)', 'view, list'],
  ['\n\n  const a = 1 \nreturn a', 'const a = 1'],
  [' \n', ''],
])('the line for the script %j', (script, line) => {
  expect(execSummary(script)).toBe(line)
})

// "Script completed" outweighs a later exit code, but only as a whole word. An exit code line must
// hold nothing else, and it is read before any `exit_code` field. In the last row 2,000 blanks
// push the code past the part that is examined.
test.each([
  ['Script completed\nExit code: 1', false],
  ['Script completedly\nExit code: 1', true],
  ['x\nScript failed: y', true],
  ['apply_patch verification failed: z', true],
  ['Chunk\nProcess exited with code 2\nOutput:', true],
  ['Exit code: 0\n"exit_code": 1', false],
  ['Exit code: 1 or so', false],
  ['{"output":"","metadata":{"exit_code": 127}}', true],
  [`${' '.repeat(2_000)}\nExit code: 1`, false],
])('whether %j is a failure', (output, failed) => {
  expect(codexCallFailed(output)).toBe(failed)
})

test('titles of questions', () => {
  // An empty title gives way to the question; entries with neither are dropped.
  const questions = [{ title: 'Colour', question: 'Which?' }, { title: '', question: 'How many?' }, {}, 3]
  expect(questionTitles({ questions })).toEqual(['Colour', 'How many?'])
  expect(questionTitles({ questions: 'none' })).toEqual([])
})
