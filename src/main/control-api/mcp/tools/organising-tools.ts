/*
 * Defines the tools that close sessions, sort them into folders, fork their conversations and link
 * them in Related. A handler reads its arguments with the field readers and calls the service or
 * one part of it. Mostly the service's answer goes back as it is; closing a session answers with a
 * sentence instead. Agents see only the names, descriptions and schemas, so a change in what a
 * call does has to be matched in its text.
 */
import {
  InvalidParams,
  optionalBoolean,
  optionalNumber,
  optionalString,
  requiredString,
} from '../../routes/fields'
import { flag, number, SESSION_ID, type Tool, text, textOrNull, tool, word } from './tool'

/**
 * Shared by the rename and delete tools. move_session_to_folder has a property of its own because
 * it also takes null.
 */
const FOLDER = text('Folder id or name.')

/** Closing sessions, splitting their conversations, and how they hang together. */
export const ORGANISING_TOOLS: readonly Tool[] = [
  tool(
    'close_session',
    "Stop a session and remove it from Orvane, killing whatever runs in it. It works on any session, so close one you did not open only when the user asked. Refused while the user has a memo there: use release_session then. Pass hand_to when another session takes this one's place: its Related pairs are copied to that session first.",
    {
      '*session_id': SESSION_ID,
      hand_to: text(
        "Id of the session that takes over this session's Related pairs. Refused, with nothing closed, when it does not exist.",
      ),
    },
    (service, { args }) => {
      const sessionId = requiredString(args, 'session_id')
      // hand_to is read before closeForClient runs, so a value that the reader refuses leaves the
      // session open. Copying the pairs and closing are one call, which answers with the number of
      // pairs handed over.
      const { handedOver } = service.closeForClient(sessionId, optionalString(args, 'hand_to'))
      // With 2 pairs the agent reads "Closed. 2 Related pair(s) went to the other session."; with
      // 0 it reads "Closed." alone, even when hand_to was given.
      return handedOver === 0 ? 'Closed.' : `Closed. ${handedOver} Related pair(s) went to the other session.`
    },
  ),
  tool(
    'list_session_folders',
    "List the session folders of the sidebar's All sessions view, with the sessions in each.",
    {},
    ({ folders }) => ({ folders: folders.listSessionFolders() }),
  ),
  tool(
    'create_session_folder',
    'Create a session folder. A folder with that name, in any letter case, is returned instead when it exists, so repeating the call adds none.',
    { '*name': text('Folder name.') },
    ({ folders }, { args }) => folders.createSessionFolder(requiredString(args, 'name')),
  ),
  tool(
    'rename_session_folder',
    'Rename a session folder. Refused when another folder already has the name.',
    { '*folder': FOLDER, '*name': text('The new name.') },
    ({ folders }, { args }) =>
      folders.renameSessionFolder(requiredString(args, 'folder'), requiredString(args, 'name')),
  ),
  tool(
    'delete_session_folder',
    'Delete a session folder. Its sessions stay open and just leave the folder.',
    { '*folder': FOLDER },
    ({ folders }, { args }) => folders.deleteSessionFolder(requiredString(args, 'folder')),
  ),
  tool(
    'move_session_to_folder',
    'Put a session in a session folder, or take it out with folder null.',
    {
      '*session_id': SESSION_ID,
      '*folder': textOrNull('Folder id or name; null takes the session out.'),
    },
    ({ folders }, { args }) => {
      // Taken raw because null and absence differ here: null takes the session out, while a
      // missing folder is undefined and is refused below. Treating the two alike would let a
      // forgotten argument pull a session out of its folder.
      const { folder } = args
      // Also narrows folder to string or null for the call below. A missing folder and a number
      // such as 3 both end here, before session_id is read.
      if (typeof folder !== 'string' && folder !== null) {
        throw new InvalidParams('folder must be a folder id or name, or null')
      }
      return folders.moveSessionToFolder(requiredString(args, 'session_id'), folder)
    },
  ),
  tool(
    'fork_session',
    'Split a conversation: open a new session that continues it, in the background, under this one in Related (the chat\'s Fork button). Only when the user explicitly asks for it. scope "whole" (the default) is the agent\'s own fork of the whole conversation; "excerpt" is a fresh agent that gets the last turns up to the reply, copied. message is what the new session should do, typed as its first message once it is up. turn_index picks the reply; the default is the latest one.',
    {
      '*session_id': SESSION_ID,
      scope: word(['whole', 'excerpt']),
      message: text("The new session's first message."),
      quote: flag('Quote the reply above the message (scope "whole" only).'),
      turn_index: number(
        "The reply to fork from, counted among all turns, also the user's: the first reply is mostly 1. The latest reply by default.",
      ),
    },
    ({ work }, { args, client }) => {
      // The readers run before the fork starts, so an argument that one of them refuses opens no
      // session. optionalNumber takes the value and its name apart, where the other readers take
      // args and look the name up.
      const turnIndex = optionalNumber(args['turn_index'], 'turn_index')
      const sessionId = requiredString(args, 'session_id')
      const message = optionalString(args, 'message')
      const quote = optionalBoolean(args, 'quote')
      // Null becomes undefined, so a client that sends null for scope is treated like one that
      // leaves it out. Anything else goes on unchanged for forkSession to judge.
      const scope = args['scope'] ?? undefined
      // An absent turn_index must stay undefined and not become 0: turns are counted from 0, so 0
      // would name the first turn instead of the latest reply.
      return work.forkSession(sessionId, { scope, message, quote, turnIndex, client })
    },
  ),
  tool(
    'list_session_relations',
    'List the sessions related to this one, as its Related dialog shows them: which it opened, which opened it, which were added by hand. Pairs that the user removed are not listed.',
    { '*session_id': SESSION_ID },
    ({ relations }, { args }) => relations.sessionRelations(requiredString(args, 'session_id')),
  ),
  tool(
    'add_session_relation',
    'Put child_id under session_id in the Related tree, for a session that takes over one it did not open, such as a lead adopting a worker. Typing into, reading or waiting on a session never relates them. A pair that is already there is left unchanged; one that the user removed by hand is refused.',
    { '*session_id': SESSION_ID, '*child_id': text('The session to put under session_id.') },
    ({ relations }, { args }) =>
      relations.addRelation(requiredString(args, 'session_id'), requiredString(args, 'child_id')),
  ),
  tool(
    'remove_session_relation',
    'Take apart a pair that the API made (opened through the API or added with add_session_relation) of session_id and other_id, in either direction. The API can add it again later. A pair that the user added by hand, or a reply thread, is refused: only the user removes those.',
    { '*session_id': SESSION_ID, '*other_id': text('The other session of the pair.') },
    ({ relations }, { args }) =>
      relations.removeRelation(requiredString(args, 'session_id'), requiredString(args, 'other_id')),
  ),
]
