/** What the environment says of the screen and its desktop. */
const VARIABLES = [
  'DISPLAY',
  'WAYLAND_DISPLAY',
  'XAUTHORITY',
  'XDG_SESSION_TYPE',
  'XDG_CURRENT_DESKTOP',
  'XDG_RUNTIME_DIR',
  'DBUS_SESSION_BUS_ADDRESS',
] as const

export type Screen = { [Name in (typeof VARIABLES)[number]]?: string | undefined }

export const hasScreen = (env: Screen) => Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)

export const screenIn = (env: NodeJS.ProcessEnv): Screen =>
  Object.fromEntries(VARIABLES.map(name => [name, env[name]]))

/** All that is started from now on belongs there. What isn't known of it is forgotten. */
export function moveTo(screen: Screen): void {
  for (const name of VARIABLES) {
    if (screen[name]) process.env[name] = screen[name]
    else delete process.env[name]
  }
}
