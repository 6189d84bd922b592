/*
 * Supplies the chat's menu with entries for the commands that Claude Code and Codex bring along
 * themselves. For each agent, a table gives names, order and descriptions, and two sets of names
 * say which commands need the agent's own terminal screen. The exported functions hand one agent's
 * table and sets to a shared builder, which returns one entry per table row. `terminalCommand` in
 * chat-command.ts reads the resulting `terminal` mark to decide whether a typed command belongs on
 * that screen. The tables and sets aren't changed after loading, so calls can come in any order.
 */
import type { ChatCommand } from './chat-command'

/** Claude Code's built-in commands in the order of the menu, with what each does. */
const CLAUDE_DESCRIPTIONS: Readonly<Record<string, string>> = {
  'add-dir': 'Let the agent work in another folder too',
  advisor: 'Choose a second model to consult',
  agents: 'Manage subagents',
  artifacts: 'Browse the artifacts of your conversations',
  'auto-mode-setup': 'Set up which actions auto mode may take',
  autocompact: 'Set when the conversation is compacted by itself',
  'autofix-pr': 'Watch a pull request and fix what fails',
  background: 'Carry on with this conversation in the background',
  batch: 'Split a large change over parallel agents',
  branch: 'Branch off a copy of the conversation here',
  btw: 'Ask a side question without interrupting the current work',
  bug: 'Report a problem with Claude Code',
  cd: 'Change the working folder',
  chrome: 'Set up the browser extension',
  clear: 'Clear the conversation and start fresh',
  'code-review': 'Review the current changes',
  color: 'Set the colour of the prompt bar',
  compact: 'Summarize the conversation to free context',
  config: 'Open the settings',
  context: 'Show what fills the context window',
  copy: "Copy the agent's last answer",
  cost: 'Alias of /usage',
  debug: 'Look into a problem of this session with its debug log',
  'design-login': 'Sign in for design work',
  desktop: 'Carry on with this conversation in the desktop app',
  diff: 'Show the changes made so far',
  doctor: 'Check the installation and its settings',
  effort: 'Set how hard the model thinks',
  exit: 'Exit Claude Code',
  export: 'Export the conversation to a file or the clipboard',
  fast: 'Switch fast mode on or off',
  feedback: 'Send feedback about Claude Code',
  'fewer-permission-prompts': 'Suggest commands to allow without asking',
  focus: 'Switch the focus view on or off',
  fork: 'Copy this conversation into a background session',
  goal: 'Set a goal for the agent to work towards',
  help: 'Show help and the list of commands',
  hooks: 'Show the configured hooks',
  ide: 'Connect to an editor and show the connection',
  import: "Import another agent's settings",
  init: 'Write a CLAUDE.md file for this project',
  insights: 'Report on how you have been using Claude Code',
  'install-github-app': 'Set up the GitHub app for a repository',
  'install-slack-app': 'Install the Slack app',
  keybindings: 'Open the keyboard shortcuts file',
  'list-agents': 'List the agents at work',
  login: 'Sign in or switch accounts',
  logout: 'Sign out',
  loop: 'Run a prompt again and again at an interval',
  mcp: 'Manage MCP servers',
  memory: 'Edit the memory files',
  mobile: 'Get the mobile app',
  model: 'Set the AI model',
  'output-style': 'Choose how answers are written',
  passes: 'Share guest passes with friends',
  permissions: 'Manage which tools are allowed',
  plan: 'Switch to plan mode or show the current plan',
  plugin: 'Manage plugins',
  powerup: 'Learn features in short lessons',
  'privacy-settings': 'Show and change the privacy settings',
  radio: 'Listen to the radio while you work',
  'rate-limit-options': 'Show what you can do at a usage limit',
  recap: 'Sum up the session so far',
  'release-notes': 'Show what is new',
  'reload-plugins': 'Load changed plugins without a restart',
  'reload-skills': 'Load changed skills without a restart',
  'remote-control': 'Control this session from another device',
  'remote-env': 'Choose the environment of cloud sessions',
  rename: 'Rename the conversation',
  resume: 'Resume a conversation by ID or name',
  review: 'Alias of /code-review',
  rewind: 'Go back to an earlier point of the conversation or the code',
  run: 'Start the project and try it out',
  sandbox: 'Configure the sandbox for commands',
  schedule: 'Manage scheduled cloud agents',
  'scroll-speed': 'Set the speed of the mouse wheel',
  'security-review': 'Look for security problems in the current changes',
  simplify: 'Tidy up the code that was changed',
  'skill-doctor': 'Check your skills for problems',
  skills: 'List the available skills',
  stats: 'Alias of /usage, opened on the Stats tab',
  status: 'Show version, model, account and connection',
  statusline: 'Set up the status line',
  stickers: 'Order stickers',
  stop: 'Stop a background session',
  subtask: 'Hand a task to a subagent',
  tasks: 'Manage background tasks',
  teleport: 'Continue a cloud session here',
  'terminal-setup': 'Set up the terminal for line breaks with Shift+Enter',
  theme: 'Change the colours',
  tui: 'Choose how the terminal screen is drawn',
  ultrareview: 'Have the changes reviewed in depth in the cloud',
  'update-config': 'Have the agent change its settings',
  upgrade: 'Change to a larger plan',
  usage: 'Show cost, plan limits and activity',
  'usage-credits': 'Manage credits for use beyond the plan',
  verify: 'Check that a change works by running the project',
  voice: 'Switch voice input on or off',
  'web-setup': 'Set up cloud sessions with your GitHub account',
  workflows: 'Show running and finished workflows',
}

/** Codex's built-in commands in the order of the menu, with what each does. */
const CODEX_DESCRIPTIONS: Readonly<Record<string, string>> = {
  model: 'Choose what model and reasoning effort to use',
  daybreak: 'Open Daybreak',
  ide: 'Use what is open in the editor as context',
  permissions: 'Choose what Codex may do without asking',
  keymap: 'Change the keyboard shortcuts',
  vim: 'Switch Vim keys on or off',
  'setup-default-sandbox': 'Set up the default sandbox',
  experimental: 'Switch experimental features on or off',
  approve: 'Allow one retry of an action that was just denied',
  memories: 'Choose how memories are used and made',
  skills: 'Browse and use skills',
  import: "Import another agent's settings",
  hooks: 'Show and manage hooks',
  review: 'Review the current changes',
  rename: 'Rename the current chat',
  new: 'Start a new chat during a conversation',
  archive: 'Archive this chat and exit',
  delete: 'Delete this chat and exit',
  resume: 'Resume a saved chat',
  fork: 'Fork the current chat',
  worktree: 'Work in a separate worktree',
  init: 'Write an AGENTS.md file for this project',
  compact: 'Summarize the conversation to free context',
  config: 'Open the settings',
  recap: 'Sum up the chat so far',
  plan: 'Switch to plan mode',
  voice: 'Talk to Codex',
  goal: 'Set or show the goal of a long task',
  agents: 'Manage agents',
  side: 'Start a side conversation in an ephemeral fork',
  btw: 'Start a side conversation in an ephemeral fork',
  copy: 'Copy the last answer',
  export: 'Export the chat to a file',
  raw: 'Switch plain output for copying on or off',
  tui: 'Choose how the terminal screen is drawn',
  diff: 'Show the git diff with untracked files',
  mention: 'Mention a file',
  status: 'Show the settings and token use of this chat',
  daemon: 'Manage the background service',
  warnings: 'Show the warnings of this session',
  cd: 'Change the working folder',
  pwd: 'Show the working folder',
  usage: 'Show usage and limits',
  title: 'Choose what the terminal title shows',
  statusline: 'Choose what the status line shows',
  theme: 'Choose the colours of code',
  pets: 'Choose or hide the terminal pet',
  mcp: 'List the MCP tools',
  plugins: 'Browse plugins',
  logout: 'Sign out',
  quit: 'Exit Codex',
  exit: 'Exit Codex',
  feedback: 'Send feedback with logs',
  ps: 'List background terminals',
  stop: 'Stop all background terminals',
  clear: 'Clear the terminal and start a new chat',
  subagents: 'Switch to the chat of a subagent',
}

/**
 * Splits at blanks and line breaks, so a list can run over several lines. The trim matters for
 * those lists: their template strings begin with a line break, and without it the split would put
 * an empty string into the set as a name. A name written twice counts once.
 */
const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/))

/** Commands that work in the agent's terminal screen, whatever follows them. */
const CLAUDE_TERMINAL = words(`
  config hooks permissions plugin resume skills theme cost usage stats status help memory sandbox tasks workflows
  powerup scroll-speed mobile passes add-dir cd mcp artifacts auto-mode-setup autofix-pr bug chrome desktop
  feedback import install-github-app install-slack-app login logout privacy-settings rate-limit-options
  remote-control remote-env skill-doctor teleport terminal-setup ultrareview upgrade usage-credits web-setup diff
  ide copy voice keybindings design-login stickers radio btw`)
/**
 * A name here takes effect only through a key of `CODEX_DESCRIPTIONS` with the same spelling;
 * without such a key it adds no row to the menu. The agents need lists of their own because they
 * share names but not marks: `agents` stands here but in neither of Claude Code's sets, so
 * `terminalCommand` turns `/agents` into "/agents" for Codex and into null for Claude Code.
 */
const CODEX_TERMINAL = words(`
  resume permissions agents hooks mcp plugins skills voice theme config keymap experimental approve memories import
  new archive delete fork worktree side btw copy tui mention warnings cd usage title statusline feedback subagents
  vim logout setup-default-sandbox daemon pets`)

/** Commands that open the terminal screen only when nothing follows them. */
const CLAUDE_TERMINAL_BARE = words('model effort goal rewind fast autocompact advisor export')
/**
 * Here an argument decides: `terminalCommand` returns "/model" for `/model`, but null for `/model
 * x`. Blanks behind the name are no argument, since the text is trimmed before it is matched.
 * `status` and `diff` are in this set while Claude Code has them among those marked "always", so a
 * change for one agent doesn't carry over to the other.
 */
const CODEX_TERMINAL_BARE = words('model review rename export status diff pwd ps')

/**
 * Builds a new array with new objects on each call, so a caller that sorts the list or adds
 * something to an entry, such as `uses`, doesn't change what the next caller gets.
 */
export const claudeBuiltins = (): ChatCommand[] =>
  builtins(CLAUDE_DESCRIPTIONS, CLAUDE_TERMINAL, CLAUDE_TERMINAL_BARE)
/**
 * The order of the two sets matters, and the compiler can't check it because both have the same
 * type. If they were swapped, `config` would be marked "bare", and `/config x` would no longer
 * count as a command for the terminal screen.
 */
export const codexBuiltins = (): ChatCommand[] =>
  builtins(CODEX_DESCRIPTIONS, CODEX_TERMINAL, CODEX_TERMINAL_BARE)

/**
 * The table alone decides which entries there are; the sets only mark them. A command in neither
 * set, such as `init`, gets no mark, and `terminalCommand` then returns null for it with or
 * without an argument.
 */
function builtins(
  descriptions: Readonly<Record<string, string>>,
  always: ReadonlySet<string>,
  bare: ReadonlySet<string>,
): ChatCommand[] {
  // `Object.entries` yields such keys in the order in which they were written, which makes the
  // order of the table that of the menu. A key that is a whole number, such as '1', would come
  // before all others wherever it stood.
  return Object.entries(descriptions).map(([name, description]) => {
    // The name stays without a slash because `terminalCommand` compares it with what stands behind
    // the slash. `trigger` is left out, which means "/"; entries with "$" are passed over there.
    const command: ChatCommand = { name, description, source: 'builtin' }
    // "always" is asked first and so wins if a name is in both sets. For Claude Code, `usage`
    // becomes "always", `export` becomes "bare", and `compact` keeps no `terminal` property at
    // all.
    if (always.has(name)) command.terminal = 'always'
    else if (bare.has(name)) command.terminal = 'bare'
    return command
  })
}
