/*
 * Declares the checklist tools: each entry pairs a name, a description and the fields with a
 * function that passes the arguments to the checklists of the service. A star before a field name
 * marks it as required and isn't part of the name that the agent sends. Some fields are checked
 * here with the shared readers, while others are handed on just as they came. What a function
 * returns becomes the tool's answer: a string is sent as it is, anything else as JSON.
 */
import { optionalBoolean, optionalString, optionalWord, requiredString } from '../../routes/fields'
import { flag, numberOrId, type Tool, text, textOrNull, texts, tool, word } from './tool'

/**
 * Shared by the tools that change or remove an existing checklist, so they describe the reference
 * alike.
 */
const CHECKLIST = text('Checklist id or exact title.')
const STATUSES = ['open', 'done', 'all'] as const

export const CHECKLIST_TOOLS: readonly Tool[] = [
  tool(
    'checklist_list',
    "List the checklists shown in Orvane's header, by default the open ones with the nearest deadline first, with each item's number, text and whether it is checked.",
    {
      status: word(STATUSES, 'Default "open": not every item is checked.'),
      project: text('Only checklists of this workspace (id, name or path).'),
    },
    ({ checklists }, { args }) => {
      // The type is checked first, then the word: "mine" is refused with a message that lists the
      // three statuses. The default isn't filled in here.
      const status = optionalWord(optionalString(args, 'status'), 'status', STATUSES)
      return checklists.listChecklists({ status, project: optionalString(args, 'project') })
    },
  ),
  tool(
    'checklist_create',
    "Make a checklist in Orvane's header with a title, its items, an optional deadline and project. It belongs to no session. An open checklist with the same title is reused and gets the items it lacks, so repeating the call makes no copy.",
    {
      '*title': text('One line (cut at 200 characters).'),
      items: texts('One line each, in order (optional).'),
      due: text('Deadline of the whole checklist as a local date, YYYY-MM-DD (optional).'),
      project: text('Workspace it is for: id, name or absolute path (optional).'),
    },
    ({ checklists }, { args, client, caller }) => {
      const { items, due, project } = args
      // Just the title is checked here; items, due and project go on unchecked. Client and caller
      // tell the service who is asking.
      const title = requiredString(args, 'title')
      return checklists.createChecklist({ title, items, due, project, client, caller })
    },
  ),
  tool(
    'checklist_update',
    'Rename a checklist, set or clear its deadline, or set or clear its project.',
    {
      '*checklist': CHECKLIST,
      title: text('New title.'),
      due: textOrNull('YYYY-MM-DD, or null to clear.'),
      project: textOrNull('Workspace id, name or path, or null to clear.'),
    },
    ({ checklists }, { args }) => {
      // Taken as sent, because null and a missing field differ: null clears the deadline or
      // project, while a missing one arrives as undefined.
      const { title, due, project } = args
      return checklists.updateChecklist(requiredString(args, 'checklist'), { title, due, project })
    },
  ),
  tool(
    'checklist_add_items',
    'Add items at the end of a checklist. Text that it already has is skipped.',
    { '*checklist': CHECKLIST, '*items': texts('One line each.') },
    ({ checklists }, { args }) =>
      checklists.addChecklistItems(requiredString(args, 'checklist'), args['items']),
  ),
  tool(
    'checklist_check',
    "Check an item off (done false unchecks it). Any session may do this when the item's work is finished.",
    {
      '*checklist': CHECKLIST,
      '*item': numberOrId("Number from 1 as in checklist_list, or the item's id."),
      done: flag('Default true.'),
    },
    ({ checklists }, { args }) => {
      const reference = requiredString(args, 'checklist')
      // A missing done means true. The ?? keeps an explicit false, which unchecks the item.
      const change = { done: optionalBoolean(args, 'done') ?? true }
      // The item is passed as sent, since it may be a number or an id. With 2 of 5 done the answer
      // ends in "2/5 checked."; when complete is true, " — all done" stands before the full stop.
      const { title, done, total, complete } = checklists.updateChecklistItem(reference, args['item'], change)
      return `${title}: ${done}/${total} checked${complete ? ' — all done' : ''}.`
    },
  ),
  tool(
    'checklist_remove_item',
    'Delete an item that should not be on the checklist. Finished work is marked with checklist_check instead.',
    { '*checklist': CHECKLIST, '*item': numberOrId("Number from 1, or the item's id.") },
    ({ checklists }, { args }) =>
      checklists.removeChecklistItem(requiredString(args, 'checklist'), args['item']),
  ),
  tool(
    'checklist_remove',
    'Delete a whole checklist. Finished checklists stay until removed, so remove one only when the user no longer needs it.',
    { '*checklist': CHECKLIST },
    ({ checklists }, { args }) => {
      checklists.removeChecklist(requiredString(args, 'checklist'))
      // Returning nothing would leave the answer without text, as JSON.stringify gives undefined
      // for undefined.
      return 'Removed.'
    },
  ),
]
