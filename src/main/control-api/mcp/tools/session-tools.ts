/*
 * Defines the tools for terminal sessions and workspaces: listing, opening, typing, waiting,
 * reading screens and transcripts, connecting agent conversations and labelling. A handler turns
 * snake_case arguments into the service's camelCase options and leaves the work to the service.
 * Screens pass through formatScreen before they go back. signal goes to the calls that open, type
 * or wait, so that these can stop when the client leaves. Both waiting tools convert their seconds
 * with the same helper, under the same ceiling.
 */
import { SESSION_WORK_ROLES } from '../../../../shared/records/session-roles'
import { NAMED_KEYS } from '../../../typing/keys'
import { checkLabel, checkLabels } from '../../organising/check-labels'
import {
  optionalBoolean,
  optionalNumber,
  optionalString,
  optionalStrings,
  optionalWord,
  requiredLabels,
  requiredString,
} from '../../routes/fields'
import { formatScreen } from '../format-screen'
import { labelArguments } from './label-arguments'
import { flag, number, SESSION_ID, type Tool, text, texts, tool, word } from './tool'

/**
 * Used by wait_for_idle when timeout_seconds is left out, which makes 120000 ms. The tool's
 * description states the 120 as plain text, so change both together. send_input has a usual wait
 * of 0 instead.
 */
const DEFAULT_WAIT_SECONDS = 120
/**
 * Ceiling for send_input and wait_for_idle. A longer wait is cut to it, not refused. Both
 * descriptions repeat the 600 as text and must follow a change here.
 */
const MAX_WAIT_SECONDS = 600

/**
 * Used when sendInput reports submitted: false without a note of its own. The text has already
 * been typed and only Enter is lacking, hence the warning against sending it twice.
 */
const NOT_SUBMITTED =
  'The text is still in the input box (not submitted). Do not send it again: press Enter with keys ["enter"], or clear it.'

/**
 * The order here is the order in which agents are told these tools, as TOOLS spreads the list
 * unchanged. Descriptions name other tools, such as open_session and read_output, so renaming one
 * means searching the texts as well.
 */
export const SESSION_TOOLS: readonly Tool[] = [
  tool(
    'list_workspaces',
    'List the folders registered in Orvane. There can be many: filter with query. Each shows its sidebar folder, whether the AI (registeredBy "ai") or the user registered it, and whether it is ephemeral.',
    { query: text('Part of the name or path, in any letter case.') },
    ({ listings }, { args }) => listings.listWorkspaces(optionalString(args, 'query')),
  ),
  tool(
    'list_templates',
    "List the user's terminal templates (name and command). Pass a template's name to open_session to start that program.",
    {},
    ({ listings }) => listings.listTemplates(),
  ),
  tool(
    'list_sessions',
    'List sessions with their state (starting, busy, idle, exited). By default only those marked as AI-driven; scope "all" includes every session the user has open.',
    {
      scope: word(['ai', 'all'], 'Which sessions; "ai" by default.'),
      query: text("Part of the session's name, its workspace's name or its folder, in any letter case."),
      role: word(SESSION_WORK_ROLES, 'Only sessions with this role.'),
      tag: text('Only sessions that carry this tag, in any letter case.'),
    },
    ({ listings }, { args }) => {
      // The words are given again here because tool() only publishes the enum and compares no
      // argument with it. No default is filled in: an absent scope is left to listSessions.
      const scope = optionalWord(optionalString(args, 'scope'), 'scope', ['ai', 'all'])
      const query = optionalString(args, 'query')
      const role = optionalString(args, 'role')
      const tag = optionalString(args, 'tag')
      // checkLabel throws a Refusal with the code bad_role for a value that reads as no role, so a
      // misspelt role gives an error and not an empty list. An absent role has to go around it,
      // and then no role is asked for.
      return listings.listSessions({ scope, query, role: role ? checkLabel('role', role) : undefined, tag })
    },
  ),
  tool(
    'open_session',
    'Open a new terminal session in a folder. The user sees it in Orvane, highlighted as AI-controlled. The folder becomes a workspace if it is not one yet. Optionally run a template or a command, and send a first prompt once the program has started.',
    {
      path: text('Absolute path of the folder. Pass this or workspace_id.'),
      workspace_id: text('Id from list_workspaces. Pass this or path.'),
      template: text('Name or id of the template to run.'),
      command: text('Shell command to run instead of a template, such as "claude".'),
      name: text('Session name shown in the sidebar.'),
      prompt: text(
        'Text submitted after the program has started and gone quiet. Without template or command, the shell runs it.',
      ),
      focus: flag(
        'Switch the app to this session (default false). Only when the user asked to watch: it takes the caret out of the terminal they were typing in.',
      ),
      folder: text(
        'Sidebar folder for a newly registered workspace: an existing folder\'s id or name, or a new name to create. "" is the top level; the default is the folder set in the settings. Ignored when the path is already registered.',
      ),
      session_folder: text(
        'Session folder (id or name) of the All sessions view for the new session. A name that no folder has creates that folder.',
      ),
      ephemeral: flag(
        'Unregister the new workspace when its last session closes. Ignored when the path is already registered.',
      ),
      ...labelArguments('opening'),
      host: text(
        'Run the session on another machine over ssh: a host of Settings › Remote hosts (id or name; its folder is the default remote_cwd) or an ssh destination. A host that is off is refused. The template or command runs there inside tmux, so it survives a dropped connection; path still says where the session stands in the sidebar.',
      ),
      remote_cwd: text(
        "Folder on that host to start in; needs host. The default is the host entry's folder, else the home folder there.",
      ),
    },
    ({ work }, { args, client, caller, signal }) =>
      work.openSession({
        path: optionalString(args, 'path'),
        workspaceId: optionalString(args, 'workspace_id'),
        template: optionalString(args, 'template'),
        command: optionalString(args, 'command'),
        name: optionalString(args, 'name'),
        prompt: optionalString(args, 'prompt'),
        focus: optionalBoolean(args, 'focus'),
        folder: optionalString(args, 'folder'),
        sessionFolder: optionalString(args, 'session_folder'),
        ephemeral: optionalBoolean(args, 'ephemeral'),
        labels: checkLabels(args),
        signal,
        host: optionalString(args, 'host'),
        remoteCwd: optionalString(args, 'remote_cwd'),
        client,
        caller,
      }),
  ),
  tool(
    'unregister_workspace',
    'Remove a workspace that the AI registered from the sidebar. Files on disk are untouched. Refused for workspaces the user added, and while the workspace still has open sessions: close them first.',
    { '*workspace_id': text('Id from list_workspaces or open_session.') },
    ({ workspaces }, { args }) => {
      // The result is not used, so a refusal has to be thrown by this call: once it returns, the
      // agent is told that the workspace is unregistered.
      workspaces.unregisterWorkspace(requiredString(args, 'workspace_id'))
      return 'Unregistered. The folder on disk is untouched.'
    },
  ),
  tool(
    'send_input',
    "Type into a session. Text is submitted with Enter unless submit is false; text of several lines goes in as one paste; keys are pressed after the text. With wait_seconds the call waits for the session to settle and returns its screen. Text is refused while the screen shows a question or menu, where Enter would pick the highlighted option: answer those with keys. It is also refused while a text stands there that somebody else has begun (input_busy), and when the session's agent has ended, since its shell would run it as a command (agent_ended). Where Orvane can't find the agent's input box (unreadable), leave the session to the person.",
    {
      '*session_id': SESSION_ID,
      text: text('Text to type.'),
      submit: flag('Press Enter after the text (default true).'),
      keys: texts(
        `Keys to press in order, each a single character or one of: ${[...NAMED_KEYS.keys()].join(', ')}.`,
      ),
      force: flag(
        'Type the text whatever is there (default false): into a question, as a free-text answer; behind a text that somebody has begun; or as a command, when the agent has ended.',
      ),
      wait_seconds: number(
        'Wait up to this many seconds for the session to settle, then return its screen. Default 0: return at once; at most 600.',
      ),
    },
    async ({ work, screens }, { args, client, caller, signal }) => {
      const sessionId = requiredString(args, 'session_id')
      // No defaults are filled in here. That submit counts as true and force as false when left
      // out is up to sendInput.
      const input = {
        text: optionalString(args, 'text'),
        submit: optionalBoolean(args, 'submit'),
        keys: optionalStrings(args, 'keys'),
        force: optionalBoolean(args, 'force'),
      }
      // Worked out before anything is typed: if wait_seconds were refused afterwards, the agent
      // would see an error for text that is already in the terminal. An absent value gives 0, 30
      // gives 30000 and 900 gives 600000.
      const timeoutMs = milliseconds(optionalNumber(args['wait_seconds'], 'wait_seconds'), 0)
      // Typing has to finish before the wait below starts, or the session could count as settled
      // on the screen from before the text.
      const sent = await work.sendInput(sessionId, { ...input, client, caller, signal })
      // Splits the answer into submitted, a note and the rest, which describes the session.
      // submitted must stand before note, because note's default reads it. The default applies
      // only when sendInput gave no note and submitted is exactly false; an undefined submitted
      // brings no warning.
      const { submitted, note = submitted === false ? NOT_SUBMITTED : undefined, ...session } = sent
      // An absent, zero or negative wait_seconds ends here, since milliseconds raises negative
      // values to 0.
      if (timeoutMs === 0) {
        // Spreading false or undefined adds no key, so the ordinary answer is just sent and
        // session. submitted shows up only when it is false, and note only when there is one.
        return { sent: true, ...(submitted === false && { submitted }), ...(note && { note }), session }
      }
      // The wait starts counting after the typing, so the whole call can take longer than
      // wait_seconds. quiet_ms and lines are no arguments of this tool, which leaves both to
      // waitForIdle.
      const screen = formatScreen(await screens.waitForIdle(sessionId, { timeoutMs, client, signal }))
      // This answer is text and has no fields, so the note goes above the screen, with a blank
      // line between. The session's description is not returned on this path.
      return note ? `${note}\n\n${screen}` : screen
    },
  ),
  tool(
    'wait_for_idle',
    'Wait until a session settles (no output for a moment, and no agent at work), then return its screen. At the deadline the screen comes back with timedOut: true; call again to keep waiting.',
    {
      '*session_id': SESSION_ID,
      timeout_seconds: number(
        'Default 120, at most 600. If your client gives up on long calls, wait 50 seconds at a time.',
      ),
      quiet_ms: number(
        'How long without output counts as settled, in milliseconds (default 1500). Raise it for commands that print nothing for a while.',
      ),
      lines: number('Screen lines to return (default 60).'),
    },
    async ({ screens }, { args, client, signal }) => {
      const sessionId = requiredString(args, 'session_id')
      const seconds = optionalNumber(args['timeout_seconds'], 'timeout_seconds')
      // Only the timeout is bounded here; quietMs and lines go on as read, with their defaults
      // left to waitForIdle. Without timeout_seconds the timeout is 120000 ms, and 50 gives 50000.
      const input = {
        timeoutMs: milliseconds(seconds, DEFAULT_WAIT_SECONDS),
        quietMs: optionalNumber(args['quiet_ms'], 'quiet_ms'),
        lines: optionalNumber(args['lines'], 'lines'),
      }
      // The deadline needs no branch of its own: the screen is formatted the same way whether the
      // session settled or time ran out.
      return formatScreen(await screens.waitForIdle(sessionId, { ...input, client, signal }))
    },
  ),
  tool(
    'read_output',
    'Read what a session shows. Mode "screen" (the default) is the visible screen; "tail" includes what has scrolled out of it.',
    {
      '*session_id': SESSION_ID,
      mode: word(['screen', 'tail']),
      lines: number('How many lines, from the bottom (default 60, at most 2000).'),
    },
    async ({ screens }, { args, client }) => {
      // An absent mode is not replaced by "screen" here; readOutput settles it.
      const mode = optionalWord(optionalString(args, 'mode'), 'mode', ['screen', 'tail'])
      const sessionId = requiredString(args, 'session_id')
      const lines = optionalNumber(args['lines'], 'lines')
      // lines goes on as it was read. The 60 and the 2000 of the description are not applied in
      // this handler.
      return formatScreen(await screens.readOutput(sessionId, { mode, lines, client }))
    },
  ),
  tool(
    'read_turns',
    "Read the last turns of a session's agent conversation (Claude, Codex, agy, opencode) from its transcript, not from the screen. Returns agent, conversationId, total, truncated, working and turns, oldest first. Of more than 40,000 characters, the latest come, with short texts of tools and truncated: true. A session without a conversation answers 404 no_conversation.",
    {
      '*session_id': SESSION_ID,
      limit: number('How many turns, from the end (default 20, at most 200).'),
      full: flag('Return these turns whole, however long they are (default false).'),
    },
    ({ turns }, { args, client }) =>
      turns.readTurns(requiredString(args, 'session_id'), {
        limit: optionalNumber(args['limit'], 'limit'),
        full: optionalBoolean(args, 'full'),
        client,
      }),
  ),
  tool(
    'list_loops',
    "List the Loop tab's projects (id, name, cwd, running). A project's id is what a scheduled job in attach mode takes as its loop project. Read only.",
    {},
    ({ overviews }) => overviews.listLoops(),
  ),
  tool(
    'get_usage',
    "Read Orvane's own view of the Claude (5-hour, 7-day) and Codex (weekly) usage windows with their reset times, as the usage panel shows them. It does not ask ostrel's accounts.",
    {},
    ({ overviews }) => overviews.getUsage(),
  ),
  tool(
    'list_agent_conversations',
    "List recent Claude and Codex conversations in the terminal's folder, with what runs in the foreground and which conversations are connected elsewhere.",
    { '*session_id': SESSION_ID },
    ({ conversations }, { args }) => conversations.listAgentConversations(requiredString(args, 'session_id')),
  ),
  tool(
    'connect_agent_conversation',
    'Connect a terminal to a conversation by its UUID. resume true types the resume command without Enter: read the terminal with read_output, then send Enter with send_input. force only passes over an ambiguous Codex start time; a running agent or a conversation that is linked elsewhere cannot be forced.',
    {
      '*session_id': SESSION_ID,
      '*agent': word(['claude', 'codex']),
      '*id': text(),
      resume: flag(),
      force: flag(),
    },
    ({ conversations }, { args, client }) => {
      const sessionId = requiredString(args, 'session_id')
      // agent and id are required, so a call without one of them stops before the terminal is
      // touched. resume and force get no default here.
      const input = {
        agent: requiredString(args, 'agent'),
        id: requiredString(args, 'id'),
        resume: optionalBoolean(args, 'resume'),
        force: optionalBoolean(args, 'force'),
      }
      // client is a third argument here, not a field of the options as in the calls for typing,
      // waiting and reading.
      return conversations.connectAgentConversation(sessionId, input, client)
    },
  ),
  tool(
    'focus_session',
    'Switch Orvane to show this session. Only when the user asked to see it: switching interrupts the terminal they were typing in.',
    { '*session_id': SESSION_ID },
    (service, { args, client }) => service.focusSession(requiredString(args, 'session_id'), { client }),
  ),
  tool(
    'rename_session',
    'Change the name that a session shows in the sidebar (up to 80 characters).',
    { '*session_id': SESSION_ID, '*name': text('The new name.') },
    ({ edits }, { args }) =>
      edits.renameSession(requiredString(args, 'session_id'), requiredString(args, 'name')),
  ),
  tool(
    'set_session_labels',
    "Set a session's role, its tags or both, shown beside its name. Omit a field to keep it; role null clears the role; tags replaces the whole list, and [] clears it. This does not mark the session as AI-driven.",
    {
      '*session_id': SESSION_ID,
      ...labelArguments('later'),
    },
    ({ edits }, { args }) => edits.setSessionLabels(requiredString(args, 'session_id'), requiredLabels(args)),
  ),
  tool(
    'release_session',
    'Hand a session to the user: it keeps running and is no longer marked as AI-driven.',
    { '*session_id': SESSION_ID },
    ({ aiControl }, { args }) => {
      // As with unregister_workspace, the result is dropped and a fixed sentence follows, so a
      // failure has to be thrown by this call.
      aiControl.releaseSession(requiredString(args, 'session_id'))
      return 'Released. The session keeps running for the user and is no longer marked as AI-driven.'
    },
  ),
]

/**
 * Turns seconds into milliseconds, held between 0 and MAX_WAIT_SECONDS. usual stands in for
 * missing seconds and passes through the same bounds. With a usual of 120, undefined gives 120000,
 * -5 gives 0, 0.5 gives 500 and 900 gives 600000.
 */
function milliseconds(seconds: number | undefined, usual: number): number {
  // ?? keeps a 0 that was sent; with || a timeout of 0 would turn into the usual one. The bounds
  // are applied before multiplying because the ceiling is in seconds.
  return Math.min(Math.max(seconds ?? usual, 0), MAX_WAIT_SECONDS) * 1000
}
