/*
 * Takes one checklist through whole courses of steps, with its dependencies answered from
 * variables that the tests change between calls. What the checklist saves lands in `stored` and is
 * loaded from there at its next call, so the steps of a test build on each other and their order
 * matters. The last test leaves the checklist aside and runs the real skill command in a shell,
 * against a temporary home folder.
 */
import { cpSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { gettingStartedReplayedDone, gettingStartedVisible } from '../../shared/getting-started'
import type { Workspace } from '../../shared/records/workspaces'
import { runProgram } from '../login-shell/run-command'
import { ControlApiGuides, isSkillInstalled } from './agent-skill'
import { GettingStarted, type GettingStartedDependencies } from './getting-started'

let stored: unknown
/**
 * A test sets only the answers it needs. The checklist below looks them up at each call, so a
 * change takes effect at the next check; an answer that isn't set counts as nothing found.
 */
const now: { -readonly [Key in keyof GettingStartedDependencies]?: GettingStartedDependencies[Key] } = {}
const workspace = (more: Partial<Workspace> = {}): Workspace => ({
  id: 'w',
  name: 'w',
  path: '/w',
  createdAt: 0,
  sessions: [{ id: 's', name: 's', cwd: '/w', type: 'regular', cliSessionId: 'c' }],
  ...more,
})
/**
 * The copy keeps `stored` apart from the object that the checklist goes on to return, as a real
 * file would.
 */
const save = vi.fn(state => {
  stored = structuredClone(state)
})
const checklist = new GettingStarted({
  load: () => stored,
  save,
  workspaces: () => now.workspaces?.() ?? [],
  agentStarted: () => now.agentStarted?.() ?? false,
  foregroundAgents: async () => (await now.foregroundAgents?.()) ?? null,
  hasConversation: async id => (await now.hasConversation?.(id)) ?? null,
  controlApiRunning: () => now.controlApiRunning?.() ?? false,
  skillInstalled: () => now.skillInstalled?.() ?? false,
})
// One checklist serves all tests. That works because it keeps no state between calls, so emptying
// `stored` and `now` is a full reset.
beforeEach(() => {
  stored = undefined
  for (const key of Object.keys(now)) delete now[key as keyof typeof now]
  save.mockClear()
})

test('a newcomer finishes one step after the other, and the card goes with the last', async () => {
  expect(await checklist.check()).toBeNull()
  expect(await checklist.begin()).toMatchObject({ done: {}, ai: { apiOn: false, skillFound: false } })

  // Neither the home workspace nor one with a parent counts as a project folder, so the step stays
  // open.
  now.workspaces = () => [workspace({ isHome: true }), workspace({ parentWorkspaceId: 'w' })]
  expect(await checklist.check()).toMatchObject({ done: {} })
  now.workspaces = () => [workspace()]
  expect(await checklist.check()).toMatchObject({ done: { folder: true }, alreadyDone: [] })

  const look = vi.fn(async () => new Map([['s', 'claude']]))
  now.foregroundAgents = look
  await checklist.check()
  // `agentStarted` is still false, which ends the look for agents before the terminals are asked.
  expect(look).not.toHaveBeenCalled()
  now.agentStarted = () => true
  expect(await checklist.check()).toMatchObject({ done: { agent: true } })
  now.hasConversation = async () => true
  expect(await checklist.check()).toMatchObject({ done: { chat: true } })

  now.controlApiRunning = () => true
  expect(await checklist.check()).toMatchObject({ ai: { apiOn: true, skillFound: false } })
  now.skillInstalled = () => true
  const finished = await checklist.check()
  // The details for the AI step come along only while that step is open.
  expect(finished).not.toHaveProperty('ai')
  expect(gettingStartedVisible(finished)).toBe(false)

  // Once more: all is done already, which the card says until it is hidden.
  const again = await checklist.begin()
  expect(gettingStartedVisible(again) && gettingStartedReplayedDone(again!)).toBe(true)
  expect(gettingStartedVisible(checklist.dismiss())).toBe(false)
  // A second dismissal returns the state as it is and writes nothing.
  save.mockClear()
  checklist.dismiss()
  expect(save).not.toHaveBeenCalled()
})

test('a message to any agent stands for its start as well', async () => {
  await checklist.begin()
  // The home workspace can't finish the folder step, yet its sessions are searched for a
  // conversation like all others.
  now.workspaces = () => [workspace({ isHome: true })]
  now.hasConversation = async () => true
  expect(await checklist.check()).toMatchObject({ done: { agent: true, chat: true } })
})

test('of checks that run at once, none undoes what another one or the person did', async () => {
  await checklist.begin()
  now.agentStarted = () => true
  let answer = (_: Map<string, string>) => {}
  now.foregroundAgents = () =>
    new Promise(resolve => {
      answer = resolve
    })
  const slow = checklist.check()
  await eventually(() => expect(answer.length).toBe(1))
  // The slow check has looked at the workspaces already and found none. This second one finds the
  // folder, and with `agentStarted` false it ends without waiting for the terminals.
  now.workspaces = () => [workspace()]
  now.agentStarted = () => false
  await checklist.check()
  checklist.dismiss()
  // The slow check has seen only the agent. It adds that to the state stored by now, so the folder
  // and the dismissal survive.
  answer(new Map([['s', 'codex']]))
  expect(await slow).toMatchObject({ done: { folder: true, agent: true }, dismissed: true })
})

test('steps that the first check of a restart finds count as done already', async () => {
  // The mark 'yes' is not a boolean: the step drops out of `done`, and out of `alreadyDone` with
  // it.
  stored = { startedAt: 1, done: { folder: true, agent: 'yes', chat: true }, alreadyDone: ['agent', 'chat'] }
  expect(checklist.get()).toEqual({
    startedAt: 1,
    dismissed: false,
    done: { folder: true, chat: true },
    alreadyDone: ['chat'],
  })
  now.controlApiRunning = () => true
  now.skillInstalled = () => true
  // Restarting first saves folder and chat as done already. The check then adds the AI step, and
  // as three steps differ from two, the list is saved again, in the fixed order of the steps.
  expect(await checklist.begin()).toMatchObject({ alreadyDone: ['folder', 'chat', 'ai'] })
  stored = { startedAt: 'yesterday' }
  expect(checklist.get()).toBeNull()
})

test('the command gives the skill to the agents, from wherever the application lies', async () => {
  // The apostrophe and the blank break a command that doesn't quote its folder.
  const folder = mkdtempSync(join(tmpdir(), "it's here "))
  for (const shipped of ['skills', 'docs']) {
    cpSync(resolve(import.meta.dirname, '../../..', shipped), join(folder, shipped), { recursive: true })
  }
  const home = join(folder, 'home')
  mkdirSync(home)
  expect(isSkillInstalled(home)).toBe(false)
  // Twice, as after an update.
  for (let time = 0; time < 2; time++) {
    // The word after the script becomes its `$0`, so the home folder reaches the shell without
    // being quoted into the text.
    await runProgram('/bin/sh', ['-c', `HOME="$0"; ${new ControlApiGuides(folder).skillCommand}`, home])
  }
  expect(isSkillInstalled(home)).toBe(true)
  for (const agent of ['.claude', '.agents']) {
    expect(readdirSync(join(home, agent, 'skills/orvane-session'))).toEqual(['SKILL.md', 'control-api.md'])
  }
  rmSync(folder, { recursive: true })
})
