/*
 * Declares the tools for remote hosts and translates their arguments for the hosts of the service.
 * The tools that add and update send their fields through hostArgs, which renames them and turns
 * the account name into an object. The host to act on is read separately with requiredString, so
 * it doesn't end up among the fields to change. A refusal that names a field as the service has
 * it, such as defaultCwd, is put back into the tool's spelling by the code that runs the tools.
 */
import { COMPUTER_WORD } from '../../../computer-word'
import { type Fields, requiredString } from '../../routes/fields'
import { flag, type Tool, text, tool } from './tool'

/**
 * For entries in the list. check_host has its own text because it takes a target too.
 */
const HOST = text("The host's id or name.")

export const HOST_TOOLS: readonly Tool[] = [
  tool(
    'list_hosts',
    "List the hosts of Settings › Remote hosts: id, name, ssh target and destination, default folder, whether each is on, and which Claude account new sessions there use (none, follow oxsw, or a name; never a token). A host's id or name goes into open_session's host; hosts that are off open no new sessions. addedBy tells who added each: api (you may edit or remove it with update_host and remove_host) or user.",
    {},
    ({ hosts }) => hosts.listRemoteHosts(),
  ),
  tool(
    'add_host',
    `Add a remote host so that sessions can open there. target is an ssh alias, user@host, host:port or user@host:port that must already connect without a password prompt (check_host tells). claude_account picks the Claude account that new sessions there log in as: none, oxsw (the account that ostrel has active on this ${COMPUTER_WORD} when a session starts) or a name whose token file "~/.config/orvane-tokens/token-<name>" is on the host. The entry is marked as added by the API, so you may edit or remove it later; entries the user added are theirs.`,
    {
      '*name': text('One line, unique in the list.'),
      '*target': text('ssh alias, user@host, host:port or user@host:port.'),
      default_cwd: text(
        'Folder on the host that new sessions start in; it must exist there. The home folder by default.',
      ),
      enabled: flag('Default true.'),
      claude_account: text('"none", "oxsw", or a token name (letters, digits, _ and -).'),
    },
    ({ hosts }, { args }) => hosts.addRemoteHost(hostArgs(args)),
  ),
  tool(
    'update_host',
    'Change a host that the API added, by its id or name. Only the fields you pass change; default_cwd "" clears the folder. Turning a host off stops new sessions there while open ones keep running. A host the user added is refused (added_by_user).',
    {
      '*host': HOST,
      name: text(),
      target: text(),
      default_cwd: text(),
      enabled: flag(),
      claude_account: text('"none", "oxsw", or a token name.'),
    },
    ({ hosts }, { args }) => hosts.updateRemoteHost(requiredString(args, 'host'), hostArgs(args)),
  ),
  tool(
    'remove_host',
    'Remove a host that the API added, by its id or name. Sessions already open there keep running. A host the user added is refused (added_by_user).',
    { '*host': HOST },
    ({ hosts }, { args }) => hosts.removeRemoteHost(requiredString(args, 'host')),
  ),
  tool(
    'check_host',
    'Check one host over ssh without a password prompt: whether it connects, the tmux, claude and codex versions there, whether Claude is logged in, and the setup tokens there by name with whether each logs in (their values never leave the host). Takes up to about 25 seconds.',
    { '*host': text("The host's id or name (or its target).") },
    ({ hosts }, { args }) => hosts.checkRemoteHost(requiredString(args, 'host')),
  ),
]

/** The arguments that were sent, under the names that the hosts are kept by. Their values are checked there. */
function hostArgs({ name, target, default_cwd, enabled, claude_account }: Fields): Fields {
  // A new field has to be added here as well as in the tool's declaration, or it is dropped
  // without an error.
  const body = { name, target, defaultCwd: default_cwd, enabled, claudeAccount: account(claude_account) }
  // Leaving out missing fields lets an update change just what was passed. Empty strings, false
  // and null stay: default_cwd "" with enabled false becomes { defaultCwd: "", enabled: false },
  // which clears the folder and turns the host off.
  return Object.fromEntries(Object.entries(body).filter(([, value]) => value !== undefined))
}

/**
 * "none" becomes { mode: "none" }, and "work" becomes { mode: "fixed", name: "work" }. A value
 * that isn't a string also ends up as a fixed name, so it reaches the check in the service instead
 * of being lost here.
 */
function account(name: unknown): unknown {
  // Without this an update that doesn't mention the account would send a fixed one with no name.
  if (name === undefined) return undefined
  return name === 'none' || name === 'oxsw' ? { mode: name } : { mode: 'fixed', name }
}
