/*
 * Lets a test drive the application from outside through a socket. Each line is parsed as a
 * command, carried out on the parts handed in, and answered with an object whose "ok" tells
 * whether it worked. Dialogs, menu and tray are operated directly, while notifications, opened
 * targets and badges are read back from a shared record.
 */
import { chmodSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { DialogAction } from './dialog-views'
import type { Dialogs, OpenDialog } from './dialogs'
import type { ApplicationMenu } from './menu'
import type { DesktopNotification } from './notifications'
import type { OpenRequest } from './openers'
import type { PowerMonitor } from './power'
import type { Tray } from './tray'

/** What would have reached the person's desktop. */
export type Recorded = { notification: DesktopNotification } | { opened: OpenRequest } | { badge: string }

export interface TestedParts {
  dialogs: Dialogs
  /**
   * Asked for anew with each command, since there may be no tray at that moment.
   */
  menu: ApplicationMenu
  tray(): Tray | null
  power: PowerMonitor
  recorded: Recorded[]
  quit(): void
}

type Command =
  | { do: 'dialogs' | 'recorded' | 'quit' }
  | { do: 'answer'; button?: string; path?: string | null }
  | { do: 'menu' | 'tray'; item: string }
  | { do: 'power'; event: 'suspend' | 'resume' | 'unlock' }

/**
 * In test mode, an owner-only socket in the user-data folder stands for the person at the desk: one JSON line a
 * command, one JSON line back.
 */
export function openTestChannel(userDataFolder: string, parts: TestedParts): void {
  const path = join(userDataFolder, 'test.sock')
  // A socket file left by an earlier run would make listening fail with an address in use.
  rmSync(path, { force: true })
  const server = createServer(connection => {
    connection.on('error', () => {})
    // A line doesn't wait for the one before it to be answered, and answers don't name their
    // command. A client that needs to match them sends the next command after the answer.
    createInterface(connection).on('line', async line => {
      let answer: unknown
      try {
        // Parsing happens within the try, so a line that isn't JSON gets an error back and the
        // connection goes on.
        answer = await carryOut(JSON.parse(line), parts)
      } catch (error) {
        answer = { ok: false, error: (error as Error).message }
      }
      connection.write(`${JSON.stringify(answer)}\n`)
    })
  })
  server.on('error', error => console.error('[test] The channel failed:', error))
  server.listen(path, () => chmodSync(path, 0o600))
  // An open channel alone doesn't keep the process running.
  server.unref()
}

function carryOut(command: Command, parts: TestedParts): unknown {
  switch (command.do) {
    case 'dialogs':
      return { ok: true, dialogs: parts.dialogs.open.map(describe) }
    case 'answer':
      // The dialog opened last is the one answered; those beneath it have to wait.
      return answerDialog(parts.dialogs.open.at(-1), command)
    case 'menu':
      return clicked(parts.menu.click(command.item), command.item)
    case 'tray':
      // Without a tray the answer is the same as for an unknown item.
      return clicked(parts.tray()?.choose(command.item) ?? false, command.item)
    case 'power':
      parts.power.fire(command.event === 'unlock' ? 'unlock-screen' : command.event)
      return { ok: true }
    case 'recorded':
      // Sorts the record into three lists by the key each entry has. Order is kept within a list,
      // but not between them.
      return {
        ok: true,
        notifications: parts.recorded.flatMap(one => ('notification' in one ? [one.notification] : [])),
        opened: parts.recorded.flatMap(one => ('opened' in one ? [one.opened.target] : [])),
        badges: parts.recorded.flatMap(one => ('badge' in one ? [one.badge] : [])),
      }
    case 'quit':
      // The answer goes out first.
      setImmediate(parts.quit)
      return { ok: true }
    // The type isn't checked on what comes over the socket, so other words do arrive here.
    default:
      return { ok: false, error: `Unknown command: ${JSON.stringify(command)}` }
  }
}

function describe({ view }: OpenDialog): unknown {
  if (view.kind === 'message') {
    const { type, title, message, detail, buttons } = view
    return { kind: 'message', type, title, message, detail, buttons }
  }
  // The Cancel named here is the word that actionFor takes for cancelling.
  if (view.kind === 'folder')
    return { kind: 'folder', title: view.title, buttons: [view.buttonLabel, 'Cancel'] }
  return { kind: 'menu' }
}

async function answerDialog(
  dialog: OpenDialog | undefined,
  answer: { button?: string; path?: string | null },
): Promise<unknown> {
  if (!dialog) return { ok: false, error: 'No dialog is open' }
  const action = actionFor(dialog, answer)
  if (!action) return { ok: false, error: `The dialog has no button "${answer.button}"` }
  // Awaited, so that "ok" means the dialog has dealt with the action, and a failure reaches the
  // client as an error.
  await dialog.act(action)
  return { ok: true }
}

function actionFor(
  { view }: OpenDialog,
  answer: { button?: string; path?: string | null },
): DialogAction | null {
  if (view.kind === 'message') {
    // Buttons are named by label but pressed by position: with Save and Cancel, "Cancel" presses
    // 1. An unknown label gives -1 and so no action.
    const button = view.buttons.indexOf(answer.button ?? '')
    return button < 0 ? null : { do: 'press', button }
  }
  // A path wins over a button. A path of null cancels, whereas one that is missing or empty does
  // so only along with the Cancel button.
  if (answer.path) return { do: 'choose', path: answer.path }
  return answer.path === null || answer.button === 'Cancel' ? { do: 'cancel' } : null
}

const clicked = (worked: boolean, item: string) =>
  worked ? { ok: true } : { ok: false, error: `There is no item "${item}" to click` }
