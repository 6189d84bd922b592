/*
 * Checks the limits of skill recognition: which paths name a skill, which message blocks count as
 * a selected one, and which tool calls are plain reads of an instruction file.
 */
import { expect, test } from 'vitest'
import { codexReadCall, selectedSkill, skillDocument } from './skills'

// The folder gives the name, so a bare or "./" path has none. The folder of 201 characters is one
// over the limit, and a path in an array isn't a string.
test.each([
  ['/s/draw/SKILL.md', 'draw'],
  ['C:\\s\\draw\\SKILL.md', 'draw'],
  ['SKILL.md', undefined],
  ['./SKILL.md', undefined],
  ['/s/<b>/SKILL.md', undefined],
  ['/s/draw/skill.md', undefined],
  [`/${'a'.repeat(201)}/SKILL.md`, undefined],
  [['/s/draw/SKILL.md'], undefined],
])('the skill that %j documents', (path, name) => {
  expect(skillDocument(path)?.name).toBe(name)
})

test('a selected skill is the whole block', () => {
  const skill = (head: string) => `<skill>\n${head}\nText\n</skill>\n`
  expect(selectedSkill(skill('<name>Draw it</name> <path>/s/draw/SKILL.md</path>'))).toEqual({
    name: 'Draw it',
    path: '/s/draw/SKILL.md',
    evidence: 'instructions',
    status: 'loaded',
  })
  // The name must stand before the path, and nothing may follow the closing tag.
  expect(selectedSkill(skill('<path>/s/draw/SKILL.md</path><name>draw</name>'))).toBeUndefined()
  expect(selectedSkill(`${skill('<name>d</name><path>/s/d/SKILL.md</path>')}more`)).toBeUndefined()
})

// Commands that edit, chain or read two files must give no skill, nor may one given as an array.
test.each([
  ['exec_command', { cmd: ' cat "/my skills/a/SKILL.md" ' }, 'a'],
  ['shell', { command: 'head -n 20 /s/a/SKILL.md' }, 'a'],
  ['shell_command', { command: "sed -n '1,200p' '/s/a/SKILL.md'" }, 'a'],
  ['shell', { command: 'sed -n 5p /s/a/SKILL.md' }, 'a'],
  ['shell', { command: 'sed -i 5p /s/a/SKILL.md' }, undefined],
  ['shell', { command: 'cat /s/a/SKILL.md; rm x' }, undefined],
  ['shell', { command: 'cat /s/a/SKILL.md /s/b/SKILL.md' }, undefined],
  ['shell', { command: ['cat', '/s/a/SKILL.md'] }, undefined],
  ['read_file', { path: '/s/a/SKILL.md' }, 'a'],
  ['write_file', { path: '/s/a/SKILL.md' }, undefined],
])('the skill that %s reads with %j', (tool, args, name) => {
  expect(codexReadCall(tool, args)?.name).toBe(name)
})
