/*
 * Applies Codex events one by one to a shared parse state, which they change in place. A task's
 * start sets the turn id that later items and completions are compared with; its end clears the
 * start time but leaves that id. Messages, notices, stop markers and skill reads become turns or
 * parts, while a declined item marks an open call as refused. Events must come in recorded order,
 * because several steps look at the last turn or the newest open call.
 */
import {
  type ConversationTurn,
  STOPPED_MARKER,
  type ToolPart,
  type TurnDone,
} from '../../../shared/conversation/turns'
import { asRecord, type JsonRecord, textOf } from '../../disk/json-record'
import { contentText } from './message-text'
import { phaseOf, takeMessage } from './messages'
import { addUserTurn, assistantTurn, type CodexParseState, touchAssistantTurn } from './parse-state'
import { codexReadSkills } from './skills'

/**
 * Past this many ids the oldest is forgotten, and its item would be read anew if it came again.
 */
const MAX_SKILL_ITEMS = 512

export function takeEvent(state: CodexParseState, event: JsonRecord, time: string | null): void {
  switch (event.type) {
    case 'item_completed': {
      const item = asRecord(event.item)
      // Comes before the turn check, because a review begins a task itself and its turn id may
      // differ from the active one.
      if (item.type === 'EnteredReviewMode') takeReview(state, event, time)
      else if (isOwnTurn(state, event)) takeItem(state, item, time)
      return
    }
    case 'task_started': {
      // A reviewer works within the turn that asked for it.
      const within = textOf(asRecord(event.turn_attribution).parent_turn_id)
      // With "t1" active, a start whose parent is "t1" changes nothing, so the reviewer's items
      // under another turn id are passed over. A start with no parent, or with parent "t0", begins
      // a new task.
      if (within === '' || within !== state.activeTurnId) beginTask(state, event, time)
      return
    }
    case 'task_complete': {
      const failure = textOf(asRecord(event.error).message).trim()
      // The order counts: `markDone` looks at the last turn, and a failure is added as a user
      // turn, so it has to come after. A failed task gets no done mark.
      endTask(state, time)
      if (failure === '' && isOwnTurn(state, event)) markDone(state, event.duration_ms, time)
      addFailure(state, failure, time)
      return
    }
    case 'turn_aborted':
      endTask(state, time)
      // A last turn that is already nothing but the marker is not followed by a second one.
      if (!isStopped(state.turns.at(-1))) addUserTurn(state, { kind: 'text', text: STOPPED_MARKER }, time)
      return
    case 'error':
      addFailure(state, textOf(event.message).trim(), time)
      return
    case 'user_message':
      if ((event.kind || 'plain') !== 'plain') return
      takeMessage(state, { role: 'user', text: contentText(event.message, true), source: 'event', time })
      return
    case 'agent_message': {
      const text = contentText(event.message)
      takeMessage(state, { role: 'assistant', text, source: 'event', time, phase: phaseOf(event) })
    }
  }
}

/** Codex records what the person asked for, but not the command. */
function takeReview(state: CodexParseState, event: JsonRecord, time: string | null): void {
  const { instructions } = asRecord(asRecord(event.item).target)
  // With empty instructions the trim leaves just `/review`.
  addUserTurn(state, { kind: 'text', text: `/review ${textOf(instructions)}`.trimEnd() }, time)
  beginTask(state, event, time)
}

function beginTask(state: CodexParseState, event: JsonRecord, time: string | null): void {
  state.taskStart = textOf(event.started_at) || time
  state.activeTurnId = textOf(event.turn_id) || null
}

/** Whether an event belongs to the running task; one that doesn't tell counts as its own. */
function isOwnTurn({ activeTurnId }: CodexParseState, event: JsonRecord): boolean {
  return !event.turn_id || activeTurnId === null || event.turn_id === activeTurnId
}

function takeItem(state: CodexParseState, item: JsonRecord, time: string | null): void {
  // Skill reads are taken whatever the item's status; only what follows is for declined items.
  takeSkillReads(state, item, time)
  if (item.status !== 'declined') return
  const call = callOf(state, item)
  if (call) Object.assign(call, { error: true, refused: true })
}

/** The call that did something, which may be a script: then only the command tells. */
function callOf({ openCalls }: CodexParseState, { id, command }: JsonRecord): ToolPart | undefined {
  // Of a command list only the last word counts, so `["bash", "-lc", "ls"]` gives `"ls"`. The JSON
  // form keeps quotes and escapes, to match a double-quoted string in a script.
  const words = JSON.stringify(Array.isArray(command) ? command.at(-1) : command)
  const calls = [...openCalls.values()]
  // Tries the id first, then the newest open call whose input holds the command, then simply the
  // newest one.
  return openCalls.get(textOf(id)) ?? calls.findLast(({ input }) => input.includes(words)) ?? calls.at(-1)
}

function takeSkillReads(state: CodexParseState, item: JsonRecord, time: string | null): void {
  const id = textOf(item.id)
  // Without an id a repeated item couldn't be recognised, so it is left out.
  if (id === '' || state.skillItems.has(id)) return
  const reads = codexReadSkills(item)
  if (reads.length === 0) return
  // Noted only once reads were found, so an item that had none yet can still bring them later.
  state.skillItems.add(id)
  if (state.skillItems.size > MAX_SKILL_ITEMS) {
    // A set iterates in the order of insertion, so its first entry is the oldest.
    const [oldest] = state.skillItems
    state.skillItems.delete(oldest!)
  }

  const { parts } = assistantTurn(state, time)
  for (const read of reads) {
    // The newest tool call for the same skill file takes over the status; a read without such a
    // call becomes a part of its own.
    const call = parts.findLast(part => part.kind === 'tool' && part.skill?.path === read.path)
    if (call?.kind === 'tool' && call.skill) call.skill.status = read.status
    else parts.push({ kind: 'skill', skill: read })
  }
}

function endTask(state: CodexParseState, time: string | null): void {
  touchAssistantTurn(state, time)
  // `activeTurnId` stays, since the completion is still compared with it after this.
  state.taskStart = null
}

function markDone(state: CodexParseState, duration: unknown, time: string | null): void {
  const turn = state.turns.at(-1)
  if (turn?.role === 'assistant' && time) turn.done = doneMark(duration, turn.ts, time)
}

function doneMark(duration: unknown, started: string | null, at: string): TurnDone {
  // Without a usable duration the turn's own times count: from 10:00:00 to 10:00:05 gives 5000. A
  // missing start parses to NaN and a later start gives a negative number; both leave only `at`.
  const ms = isDuration(duration) ? duration : Date.parse(at) - Date.parse(started ?? '')
  return isDuration(ms) ? { at, ms } : { at }
}

function isDuration(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0
}

/** Codex reports some failures twice. */
function addFailure(state: CodexParseState, text: string, time: string | null): void {
  // Only the last turn is compared, so the same failure is noted again once another turn stands
  // between.
  const last = onlyPart(state.turns.at(-1))
  const known = last?.kind === 'notice' && last.source === 'error' && last.text === text
  if (text !== '' && !known) addUserTurn(state, { kind: 'notice', text, source: 'error' }, time)
}

function isStopped(turn: ConversationTurn | undefined): boolean {
  const part = onlyPart(turn)
  return turn?.role === 'user' && part?.kind === 'text' && part.text === STOPPED_MARKER
}

function onlyPart(turn: ConversationTurn | undefined) {
  // A turn with several parts yields nothing, so a marker or notice among other parts doesn't
  // count as a repeat.
  return turn?.parts.length === 1 ? turn.parts[0] : undefined
}
