/*
 * Carries out the calls on checklists: it finds the checklist, item or workspace that a caller
 * names, checks the input, has the store make the change and describes the result. Input is
 * checked before the store is asked to change anything. What can't be done is thrown as a Refusal
 * with a code and a sentence. Checklists hold only the ids of their workspace and session, so the
 * names are looked up in the records for each answer.
 */
import { isAbsolute } from 'node:path'
import {
  type Checklist,
  type ChecklistItem,
  checkChecklistInput,
  checkItemTexts,
  cleanText,
  isComplete,
  localDateKey,
} from '../../../shared/organisation/checklists'
import { sessionIndex } from '../../../shared/organisation/relations'
import type { Workspace } from '../../../shared/records/workspaces'
import { KnownFolders } from '../../disk/known-folders'
import { named } from '../../new-sessions/names'
import type { ChecklistStore } from '../../organisation/checklist-store'
import type { SessionRecords } from '../../records/session-records'
import { Refusal } from '../../refusal'

/**
 * Missing values are null and not left out, so callers find the same keys on each checklist. Times
 * are ISO strings in UTC, while due is compared with a local date.
 */
interface ChecklistDescription {
  id: string
  title: string
  workspaceId: string | null
  workspaceName: string | null
  due: string | null
  overdue: boolean
  done: number
  total: number
  complete: boolean
  /** `n` counts them from 1. */
  items: { id: string; n: number; text: string; done: boolean; doneAt: string | null }[]
  client: string
  createdBy: string | null
  createdByName: string | null
  createdAt: string
  updatedAt: string
}

/** What describes or changes a checklist, as it was sent. */
interface ChecklistFields {
  title?: unknown
  due?: unknown
  /** A workspace, by its id, name or path. */
  project?: unknown
}

/**
 * The checklists in the windows' header. Callers name one by its id or, where only one has it, its title; and an item
 * by its number or id.
 */
export class ChecklistEdits {
  constructor(private readonly deps: { records: SessionRecords; checklists: ChecklistStore }) {}

  /**
   * The public methods are arrow functions held in fields, so they keep their this when a caller
   * takes one off the object and calls it alone.
   */
  readonly listChecklists = async ({
    status = 'open',
    project,
  }: {
    status?: 'open' | 'done' | 'all' | undefined
    project?: string | undefined
  } = {}): Promise<{ checklists: ChecklistDescription[] }> => {
    // An unknown project is refused here, so it can't be mistaken for a project without
    // checklists.
    const workspaceId = project === undefined ? undefined : (await this.requireProject(project)).id
    const found = this.deps.checklists.list({ status, ...(workspaceId && { workspaceId }) })
    return { checklists: this.describeAll(found) }
  }

  readonly getChecklist = (reference: string): ChecklistDescription =>
    this.describe(this.requireChecklist(reference))

  /** An open checklist of the same title takes the items that it lacks. */
  readonly createChecklist = async ({
    items,
    project,
    client,
    caller,
    ...fields
  }: ChecklistFields & { items?: unknown; client: string; caller?: string | undefined }): Promise<{
    checklist: ChecklistDescription
    created: boolean
  }> => {
    const { records, checklists } = this.deps
    // true goes with the title! below: a new checklist needs a title, while updateChecklist passes
    // false and may lack one.
    const { title, due } = checked(checkChecklistInput(fields, true))
    const texts = items === undefined || items === null ? [] : checked(checkItemTexts(items))
    const workspaceId = await this.projectOf(project)
    // createdBy is stored only for a caller that the records know as a session; any other caller
    // is left out. created tells whether the store made a new checklist or gave back an existing
    // one.
    const made = checklists.create({
      title: title!,
      items: texts,
      ...(due && { due }),
      ...(workspaceId && { workspaceId }),
      client,
      ...(caller && records.hasSession(caller) && { createdBy: caller }),
    })
    if (!made) throw tooMany()
    return { checklist: this.describe(made.checklist), created: made.created }
  }

  /** Null clears; what is left out stays. */
  readonly updateChecklist = async (
    reference: string,
    { title, due, project }: ChecklistFields,
  ): Promise<ChecklistDescription> => {
    // A project that was not sent adds no key, so the workspace stays. project: null makes
    // projectOf answer undefined, which becomes workspaceId: null and clears it.
    const patch = {
      ...checked(checkChecklistInput({ title, due }, false)),
      ...(project !== undefined && { workspaceId: (await this.projectOf(project)) ?? null }),
    }
    // A null value still counts as a key, so a call that only clears the project gets through.
    if (Object.keys(patch).length === 0) throw badRequest('Send at least one of title, due, project.')
    // Looked up after the await above. From here to the update nothing waits, so the checklist
    // can't vanish in between, and the ! on the result relies on that.
    const { id } = this.requireChecklist(reference)
    return this.describe(this.deps.checklists.update(id, patch)!)
  }

  /** Answers how many the checklist didn't have yet. */
  readonly addChecklistItems = (
    reference: string,
    items: unknown,
  ): { checklist: ChecklistDescription; added: number } => {
    // Missing or null items are checked as an empty list, so such a call is treated like one that
    // sends [].
    const texts = checked(checkItemTexts(items ?? []))
    if (texts.length === 0) throw badRequest('items is empty')
    const { id } = this.requireChecklist(reference)
    const changed = this.deps.checklists.addItems(id, texts)
    if (!changed) throw tooMany()
    return { checklist: this.describe(changed.checklist), added: changed.added }
  }

  readonly updateChecklistItem = (
    reference: string,
    itemReference: unknown,
    { text, done }: { text?: unknown; done?: unknown },
  ): ChecklistDescription => {
    const { checklist, item } = this.requireItem(reference, itemReference)
    // An empty cleaned covers both no text and unusable text. The next line separates them:
    // undefined passes, while null, 5 or a text that cleans to nothing is refused.
    const cleaned = typeof text === 'string' ? cleanText(text) : ''
    if (text !== undefined && cleaned === '') throw badRequest('text must be a non-empty string')
    if (done !== undefined && typeof done !== 'boolean') throw badRequest('done must be true or false')
    if (text === undefined && done === undefined) throw badRequest('Send text or done.')
    // done is compared with undefined and not tested for truth, or done: false would be dropped
    // and an item could never be reopened.
    const change = { ...(cleaned && { text: cleaned }), ...(done !== undefined && { done }) }
    return this.describe(this.deps.checklists.updateItem(checklist.id, item.id, change)!)
  }

  readonly removeChecklistItem = (reference: string, itemReference: unknown): ChecklistDescription => {
    const { checklist, item } = this.requireItem(reference, itemReference)
    // Numbers are positions, so later items move up: after removing item 2 of 3, the old item 3
    // answers to 2. Callers with several removals should use ids or go from the end.
    return this.describe(this.deps.checklists.removeItem(checklist.id, item.id)!)
  }

  readonly removeChecklist = (reference: string): void => {
    this.deps.checklists.remove(this.requireChecklist(reference).id)
  }

  private requireChecklist(reference: string): Checklist {
    const checklist = this.deps.checklists.resolve(reference)
    // Tested before the truth check below, which a non-empty string would pass as if it were a
    // checklist.
    if (checklist === 'ambiguous') {
      const message = `More than one checklist is titled "${reference}". Use its id (checklist_list).`
      throw new Refusal('ambiguous_checklist', message)
    }
    if (checklist) return checklist
    throw new Refusal('checklist_not_found', `No checklist "${reference}".`)
  }

  private requireItem(
    reference: string,
    itemReference: unknown,
  ): { checklist: Checklist; item: ChecklistItem } {
    const checklist = this.requireChecklist(reference)
    // Brings numbers and strings to one form: 2, "2" and " 2 " all become "2". Null and undefined
    // become empty and are refused.
    const wanted = String(itemReference ?? '').trim()
    if (wanted === '') throw badRequest('item is required (its number from 1, or its id)')
    const { items } = checklist
    // A string of digits is read as a position and is not tried as an id.
    const isNumber = typeof itemReference === 'number' || /^\d+$/.test(wanted)
    // Positions start at 1 and the array at 0, so "2" reads items[1]. With 3 items, 0 reads
    // items[-1] and 4 reads items[3]; both are undefined and lead to the refusal.
    const item = isNumber ? items[Number(wanted) - 1] : items.find(({ id }) => id === wanted)
    if (item) return { checklist, item }
    const message = `No item ${wanted} in "${checklist.title}" (it has ${items.length}).`
    throw new Refusal('item_not_found', message)
  }

  /**
   * Gives undefined for no project. createChecklist then leaves the workspace out, while
   * updateChecklist turns it into null to clear the old one.
   */
  private async projectOf(project: unknown): Promise<string | undefined> {
    if (project === undefined || project === null || project === '') return undefined
    if (typeof project !== 'string') throw badRequest('project must be a workspace id, name or path')
    return (await this.requireProject(project)).id
  }

  private async requireProject(reference: string): Promise<Workspace> {
    const workspaces = this.deps.records.workspaces()
    // An id wins over a path and a path over a name, so a workspace named like another's id can't
    // hide it. Folders are looked up only when no id matches.
    const known = workspaces.find(({ id }) => id === reference) ?? (await workspaceAt(workspaces, reference))
    if (known) return known
    // The first two matches are enough to tell a single name from a shared one, which is refused
    // instead of picking the first.
    const [workspace, another] = workspaces.filter(named(reference))
    if (another) {
      const message = `More than one workspace is named "${reference}". Use its id or path (list_workspaces).`
      throw new Refusal('ambiguous_project', message)
    }
    if (workspace) return workspace
    const message = `No workspace "${reference}" (id, name or path).`
    throw new Refusal('workspace_not_found', message)
  }

  private describe(checklist: Checklist): ChecklistDescription {
    return this.describeAll([checklist])[0]!
  }

  private describeAll(checklists: readonly Checklist[]): ChecklistDescription[] {
    // Workspaces, sessions and today's date are read once, so all checklists of one answer are
    // judged by the same state and day.
    const workspaces = this.deps.records.workspaces()
    const sessions = sessionIndex(workspaces)
    const today = localDateKey(new Date())
    return checklists.map(checklist => {
      const { id, title, due, items, client, createdBy } = checklist
      // The id may belong to a workspace that is gone; the checklist is then described as having
      // none.
      const workspace = workspaces.find(workspace => workspace.id === checklist.workspaceId)
      const complete = isComplete(checklist)
      // overdue compares due with today's key as text, so a checklist due today is not overdue
      // yet, and a complete one never is.
      return {
        id,
        title,
        workspaceId: workspace?.id ?? null,
        workspaceName: workspace?.name ?? null,
        due: due ?? null,
        overdue: !complete && due !== undefined && due < today,
        done: items.filter(({ doneAt }) => doneAt !== undefined).length,
        total: items.length,
        complete,
        items: items.map(({ id, text, doneAt }, index) => ({
          id,
          n: index + 1,
          text,
          done: doneAt !== undefined,
          doneAt: doneAt === undefined ? null : new Date(doneAt).toISOString(),
        })),
        client,
        createdBy: createdBy ?? null,
        createdByName: (createdBy && sessions.get(createdBy)?.session.name) ?? null,
        createdAt: new Date(checklist.createdAt).toISOString(),
        updatedAt: new Date(checklist.updatedAt).toISOString(),
      }
    })
  }
}

/** The workspace of a folder, whatever way leads there. */
async function workspaceAt(workspaces: readonly Workspace[], path: string): Promise<Workspace | undefined> {
  // A plain name such as "site" stops here and goes on to the search by name, without a look at
  // the disk.
  if (!isAbsolute(path)) return undefined
  const known = new KnownFolders()
  // The paths must be learned before areSame can compare them, the asked one as well as those of
  // the workspaces.
  await known.learn([path, ...workspaces.map(workspace => workspace.path)])
  return workspaces.find(workspace => known.areSame(workspace.path, path))
}

/**
 * Unwraps what a shared checker answers. The checkers report a failure as a value, and this turns
 * it into a bad_request with their message.
 */
function checked<Value>(outcome: { ok: true; value: Value } | { ok: false; message: string }): Value {
  if (outcome.ok) return outcome.value
  throw badRequest(outcome.message)
}

/**
 * Returned and not thrown, so the throw stands at the caller, where the compiler sees that the
 * code ends.
 */
function badRequest(message: string): Refusal {
  return new Refusal('bad_request', message)
}

function tooMany(): Refusal {
  const message = 'Too many checklists or items. Remove finished checklists first.'
  return new Refusal('too_many', message)
}
