/*
 * Two tools over the service's inbox: one files a request for the user, the other reads the
 * requests back. Both pass their arguments on and return the inbox's answer as it comes.
 */
import { INBOX_KINDS } from '../../../../shared/organisation/inbox'
import { optionalBoolean, optionalString, requiredString } from '../../routes/fields'
import { flag, text, tool, word } from './tool'

export const INBOX_NOTIFY = tool(
  'inbox_notify',
  "Ask the user for something only they can do: sign in (login), look at a result (review), answer a question (question) or anything else (other). It shows in Orvane's inbox with a count and a Dock badge, and clicking it opens the session. Repeating the same unread request adds no second one. The session is session_id, or else the one in the X-Caller-Session header.",
  {
    kind: word(INBOX_KINDS, '"other" by default.'),
    '*text': text('One line saying what is needed (cut at 200 characters).'),
    url: text('Page to open, such as the login page or the page to review (optional).'),
    session_id: text('The session that asks. Omit it when your MCP configuration sends X-Caller-Session.'),
  },
  ({ inbox }, { args, client, caller }) => {
    // kind and url go on in whatever type they arrived, while session_id and text pass through the
    // field readers first.
    const { kind, url } = args
    // sessionId and caller both go along, so the choice between them is left to notifyInbox.
    const sessionId = optionalString(args, 'session_id')
    return inbox.notifyInbox({ kind, text: requiredString(args, 'text'), url, sessionId, client, caller })
  },
)

export const INBOX_LIST = tool(
  'inbox_list',
  "List the requests in Orvane's inbox, newest first, with whether the user has read each.",
  { unread_only: flag('Only unread requests (default false).') },
  ({ inbox }, { args }) => inbox.listInbox({ unreadOnly: optionalBoolean(args, 'unread_only') }),
)
