import type { PageScripts } from './app-window'
import type { DevtoolsSession } from './devtools-pipe'
import type { GuardMessage } from './keys'

/** Where the guards run. Nothing that a page can change is in their world, and no page has their way to us. */
const worldName = 'orvane-guard'

/**
 * Puts our scripts into all frames of a page or frame process before the frames' own code runs, and hears the guards among them.
 * `heard` learns the address of the process's first frame, to which the others belong.
 */
export async function guardFrames(
  session: DevtoolsSession,
  frameId: string,
  scripts: PageScripts,
  heard: (message: GuardMessage, address: string, isInner: boolean) => void,
  { runsAlready = false, address = '' } = {},
): Promise<void> {
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === '__orvaneGuard') heard(JSON.parse(payload), address, false)
  })
  const listen = async () => {
    const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId, worldName })
    // By its name, the world would get the binding only if the browser told us all that the page writes to its console.
    await session.send('Runtime.addBinding', { name: '__orvaneGuard', executionContextId })
    await session.send('Runtime.evaluate', {
      expression: '__orvaneGuardReports.hear()',
      contextId: executionContextId,
    })
  }
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== frameId) return
    address = frame.url
    // The next page may have come meanwhile.
    listen().catch(() => {})
  })
  session.on('Target.attachedToTarget', async ({ sessionId, targetInfo, waitingForDebugger }) => {
    const inner = session.of(sessionId)
    try {
      if (targetInfo.type === 'iframe') {
        const inFrame = { runsAlready: !waitingForDebugger, address: targetInfo.url }
        await Promise.all([
          inner.send('Page.enable'),
          guardFrames(
            inner,
            targetInfo.targetId,
            scripts,
            (message, from) => heard(message, from, true),
            inFrame,
          ),
        ])
      }
      await inner.send('Runtime.runIfWaitingForDebugger')
    } catch {
      // The frame went away meanwhile.
    }
  })
  const add = (source: string, world?: string) =>
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source,
      worldName: world,
      runImmediately: runsAlready,
    })
  await Promise.all([
    // Of an event, the guard hears before the page's own world does.
    add(scripts.guard, worldName),
    add(scripts.limits),
    session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
  ])
  if (runsAlready) await listen()
}
