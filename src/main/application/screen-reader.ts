import { runWithLimits } from '../programs/limited-run'

const LIMITS = { timeoutMs: 10_000, maxOutputBytes: 1000 }

/** Whether the desktop says that a screen reader runs. No answer is none: the program or what it is asked for may be missing. */
export async function hasScreenReader(isMac: boolean): Promise<boolean> {
  const [program, args, yes] = isMac
    ? ['defaults', ['read', 'com.apple.universalaccess', 'voiceOverOnOffKey'], '1']
    : ['gsettings', ['get', 'org.gnome.desktop.a11y.applications', 'screen-reader-enabled'], 'true']
  const answer = await runWithLimits({ program, args }, LIMITS).catch(() => null)
  return answer !== null && Buffer.concat(answer.stdout).toString().trim() === yes
}
