import type { PageScripts } from './app-window'
import type { DevtoolsSession } from './devtools-pipe'
import { FrameBudget } from './frame-budget'
import type { GuardMessage } from './keys'

/** Where the guards run. Nothing that a page can change is in their world, and no page has their way to us. */
const worldName = 'orvane-guard'

/**
 * Puts our scripts into all frames of a page or frame process before the frames' own code runs, and hears the guards among them.
 * `heard` learns the address of the process's first frame, to which the others belong, and whether one of those says it.
 */
export async function guardFrames(
  session: DevtoolsSession,
  frameId: string,
  scripts: PageScripts,
  heard: (message: GuardMessage, address: string, isInner: boolean) => void,
  frameProcess?: { address: string; runsAlready: boolean },
): Promise<void> {
  let address = frameProcess?.address ?? ''
  const runsAlready = frameProcess?.runsAlready ?? false
  let firstContext: number | undefined
  const innerFrames = new FrameBudget()
  let isFlood = false
  const note = (isOver: boolean) => {
    if (isFlood || !isOver) return
    isFlood = true
    // Shown again before its process has ended, the page would end with it.
    session.on('Inspector.targetCrashed', () => heard(['flood'], address, false))
    // What it has begun would hold up the window's own answer.
    session.send('Page.crash').catch(() => {})
  }
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== '__orvaneGuard') return
    const message: GuardMessage = JSON.parse(payload)
    if (message[0] === 'flood') note(true)
    else heard(message, address, executionContextId !== firstContext)
  })
  const hear = async (id: string) => {
    if (isFlood) return
    try {
      const { executionContextId } = await session.send('Page.createIsolatedWorld', {
        frameId: id,
        worldName,
      })
      if (id === frameId) firstContext = executionContextId
      // By its name, the world would get the binding only if the browser told us all that the page writes to its console.
      await session.send('Runtime.addBinding', { name: '__orvaneGuard', executionContextId })
      const begin = (expression: string) =>
        session.send('Runtime.evaluate', { expression, contextId: executionContextId })
      const { exceptionDetails: isMissing } = await begin('__orvaneGuardHeard()')
      // Nothing has run yet in a frame that the page has left empty.
      if (isMissing) await begin(scripts.guard)
    } catch {
      // The frame went away meanwhile, or shows another page, for which this is called again.
    }
  }
  // Frames of the window's own page get a process each.
  if (frameProcess) {
    session.on('Page.frameAttached', ({ frameId: inner }) => {
      note(innerFrames.isOverWith(inner, Date.now()))
      void hear(inner)
    })
    session.on('Page.frameRequestedNavigation', ({ frameId: inner }) => {
      if (inner !== frameId) note(innerFrames.isOverWithPage(Date.now()))
    })
    session.on('Page.frameDetached', ({ frameId: inner }) => innerFrames.gone(inner))
  }
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === frameId) {
      // A page of its own making belongs to the one that made it.
      if (/^https?:/.test(frame.url)) address = frame.url
      innerFrames.allGone()
    }
    if (frame.id === frameId || frameProcess) void hear(frame.id)
  })
  session.on('Target.attachedToTarget', async ({ sessionId, targetInfo, waitingForDebugger }) => {
    const inner = session.of(sessionId)
    try {
      if (targetInfo.type === 'iframe') {
        const frame = { address: targetInfo.url, runsAlready: !waitingForDebugger }
        await Promise.all([
          inner.send('Page.enable'),
          guardFrames(
            inner,
            targetInfo.targetId,
            scripts,
            (message, from) => heard(message, from, true),
            frame,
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
  if (runsAlready) await hear(frameId)
}
