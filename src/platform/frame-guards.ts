import type { PageScripts } from './app-window'
import type { DevtoolsSession } from './devtools-pipe'
import type { GuardMessage } from './keys'

/**
 * Puts our script into every frame of a page or frame process before the frame's own code runs, and hears it. A frame
 * whose code runs already may get hold of the function that our script reports with, but it doesn't know the secret.
 */
export async function guardFrames(
  session: DevtoolsSession,
  scripts: PageScripts,
  heard: (message: GuardMessage) => void,
): Promise<void> {
  const { frame: script, guardSecret } = scripts
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== '__orvaneGuard' || !payload.startsWith(guardSecret)) return
    heard(JSON.parse(payload.slice(guardSecret.length)))
  })
  session.on('Target.attachedToTarget', async ({ sessionId, targetInfo, waitingForDebugger }) => {
    const inner = session.of(sessionId)
    try {
      if (targetInfo.type === 'iframe') {
        await Promise.all([
          inner.send('Runtime.enable'),
          inner.send('Page.enable'),
          guardFrames(inner, scripts, heard),
          // A document that came with its frame has run already.
          !waitingForDebugger && inner.send('Runtime.evaluate', { expression: script }),
        ])
      }
      await inner.send('Runtime.runIfWaitingForDebugger')
    } catch {
      // The frame went away meanwhile.
    }
  })
  await Promise.all([
    session.send('Runtime.addBinding', { name: '__orvaneGuard' }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
    session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
  ])
}
