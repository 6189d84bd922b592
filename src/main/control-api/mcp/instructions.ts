/** What a client tells its agent about all tools together. */
export const INSTRUCTIONS = `Orvane runs terminal sessions that the user watches live. With these tools you open a session in a folder, type into it, wait for it to finish and read its screen. Work that you hand to a command-line agent, such as Claude Code started from one of the user's templates, so happens where the user can see it and step in.

A typical flow:
1. list_templates, and list_workspaces for a folder that the user already uses.
2. open_session with path and template (or a command, such as "claude", where no template fits), and with prompt if something is to be sent once the program has started.
3. wait_for_idle, then read_output; or send_input with wait_seconds, which does both in one call.
4. Repeat send_input and wait_for_idle. In the end close_session, or release_session to hand the session to the user.

Folders: a folder that is not registered yet is added to the user's sidebar, in the folder set in the settings or the one you pass as folder. For scratch folders, /tmp or worktrees that you need once, pass ephemeral: true, so that the registration goes with the last session, or call unregister_workspace after closing. Never unregister what the user added; it is refused anyway.

The user's own sessions: list_sessions with scope "all" finds them (pass query, there can be hundreds), and the same tools work in them. Use them only when the user's request points at that session. Where screenPartial is true, older output may be missing from the screen.

Related sessions: reading, typing into or waiting on a session never relates it to yours. Opening one with the X-Caller-Session header does, and so does fork_session. Where openedBy stays null, your client sends no such header: put the session under your own ($CODEX_THREAD_ID where that is set, else $ORVANE_SESSION_ID) with add_session_relation. A lead that takes over a session it did not open says so with add_session_relation; remove_session_relation takes a pair apart.

Names and labels: name a session for its work, not for its role or batch. Those go into open_session's role (lead · work · talk · watch) and tags, or later into set_session_labels. list_sessions finds sessions by role and tag.

Checklists: to coordinate work across sessions, keep the plan in a checklist that the user sees in Orvane's header. checklist_create takes a title, the items, a due date (YYYY-MM-DD) and the project (a workspace name). Hand out the work with send_input; any session may tick its item with checklist_check when it is finished. Checklists belong to no session: closing one leaves them.

Splitting a conversation: call fork_session only when the user explicitly asks to continue this conversation in a second session, for example "fork this chat", "split this off into its own session" or "이 대화 새 세션으로 나눠줘". Fork the session that the conversation is in (your own is $CODEX_THREAD_ID where that is set, else $ORVANE_SESSION_ID) instead of calling open_session and typing the context again. scope "whole" (the default) gives the new session the agent's own fork of the whole conversation (Claude's --fork-session, Codex's fork); "excerpt" starts a fresh agent whose first message is a copy of the last few turns. message says what the new session should work on. It opens in the background, under this one in Related: tell the user its name. Never split a conversation on your own initiative.

Asking the user: when you need their hands, for signing in in a browser, reviewing a page or a diff, or a question that you cannot decide, call inbox_notify. The request shows in Orvane's inbox with the session. Keep the text to one line that says what to do, and put the page in url.

Rules:
- Your first read, typing, wait or focus marks a session as AI-driven and highlights it in green.
- The user may type into a session at any time, so read the screen again before you act. A call that reports "disconnected" means that the session was handed to the user with release_session while you waited: stop working in it unless they ask you to continue.
- A call that reports "agent_ended" means that the agent there has gone. Start an agent again, with force: true, before you send it work.
- Closing a session kills whatever runs in it. Never close one that you did not open unless the user asked.
- A screen with a question (awaitingInput: true), such as a permission prompt or Claude Code asking whether to trust a new folder, is answered with send_input keys, for example ["down","enter"] or ["1"]. Text is refused until the question is gone. Trusting a folder and approving an action are the user's call: accept only when their request clearly covers it.`
