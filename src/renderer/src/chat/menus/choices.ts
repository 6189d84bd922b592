/*
 * Gives a row of the menu its two strings: a key that tells it from the other rows, and the text
 * it puts into the message. Both go through the kinds of choice one by one and treat what remains
 * as a command, so a new kind needs a branch in each.
 */
import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import { fileMention } from '../../../../shared/conversation/file-mentions'
import { type SessionMention, sessionMentionText } from '../../../../shared/organisation/session-mentions'
import type { PluginMention, PluginMentionGroup } from '../../../../shared/plugins/mentions'
import { prefixOf } from './commands'

/** One row of the menu over the message box. */
export type MenuChoice =
  | { kind: 'session'; session: SessionMention }
  | { kind: 'plugin'; group: PluginMentionGroup; item: PluginMention }
  | { kind: 'file'; path: string }
  | { kind: 'command'; command: ChatCommand }

/**
 * The kind comes first, so that a file and a session with equal names don't clash. Plugin items
 * carry their plugin's id as well, since two plugins may use the same item id.
 */
export function choiceKey(choice: MenuChoice): string {
  if (choice.kind === 'session') return `session ${choice.session.id}`
  if (choice.kind === 'plugin') return `plugin ${choice.group.pluginId} ${choice.item.id}`
  if (choice.kind === 'file') return `file ${choice.path}`
  return `command ${choice.command.source} ${prefixOf(choice.command)}${choice.command.name}`
}

/** What is written into the message; a blank follows. */
export function choiceText(choice: MenuChoice): string {
  if (choice.kind === 'session') return sessionMentionText(choice.session)
  if (choice.kind === 'plugin') return choice.item.text
  if (choice.kind === 'file') return fileMention(choice.path)
  return prefixOf(choice.command) + choice.command.name
}
