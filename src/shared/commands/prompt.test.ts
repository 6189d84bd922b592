/*
 * Runs texts that may stand before the cursor through awaitsAnswer and asksYesOrNo, so that each
 * row pins both results at once.
 */
import { expect, test } from 'vitest'
import { asksYesOrNo, awaitsAnswer } from './prompt'

// Near pairs mark the borders: "Ok to proceed? (y)" and "Project name? (shop)" are both questions,
// but only the first has a yes in its brackets.
test.each([
  ['zsh: sure you want to delete all 2 files in /home/me/shop/dist [yn]? ', 'yes or no'],
  ["zsh: correct 'gti' to 'git' [nyae]? ", 'yes or no'],
  ["rm: remove regular empty file 'dist/a'? ", 'yes or no'],
  ["rm: 일반 파일 'a'를 제거할까요? ", 'yes or no'],
  ['override rw-r--r--  ann/staff for a? ', 'yes or no'],
  ['overwrite b? (y/n [n]) ', 'yes or no'],
  ['Do you want to continue? [Y/n] ', 'yes or no'],
  ['Are you sure you want to continue connecting (yes/no/[fingerprint])? ', 'yes or no'],
  ['(1/2) Stage this hunk [y,n,q,a,d,e,?]? ', 'yes or no'],
  ['replace a.txt? [y]es, [n]o, [A]ll, [N]one, [r]ename: ', 'yes or no'],
  ['Ok to proceed? (y) ', 'yes or no'],
  ['What is your name? ', 'other'],
  ['Project name? (shop) ', 'other'],
  ["Username for 'https://git.example.com': ", 'other'],
  ['Enter MFA code for arn:aws:iam::123456789012:mfa/ann: ', 'other'],
  ['Attach to [1]: ', 'other'],
  ['Press Enter to continue', 'other'],
  ['--- Type one of the keys in parentheses --- ', 'other'],
  ['~/code/shop: ', 'prompt'],
  ['ann@mac:~/code: ', 'prompt'],
  ['(any) ~/shop $ ', 'prompt'],
  ['sh-3.2$ ', 'prompt'],
  ['mysql> ', 'prompt'],
  ['>>> ', 'prompt'],
])('“%s” is known for what it is', (text, kind) => {
  // "yes or no" stands for [true, true], "other" for [true, false] and "prompt" for [false,
  // false].
  expect([awaitsAnswer(text), asksYesOrNo(text)]).toEqual([kind !== 'prompt', kind === 'yes or no'])
})
