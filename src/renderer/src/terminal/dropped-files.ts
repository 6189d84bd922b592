const CONTROL_CHARACTERS = /\p{Cc}/u
/** What a shell reads as more than itself. Characters beyond ASCII, such as narrow blanks, it takes as they are. */
const SHELL_SPECIAL = /[ !"#$&'()*;<=>?[\\\]^`{|}~]/g

/** The paths as a person would type them into a shell. Those that cannot be typed are left out. */
export function pathsForShell(paths: readonly string[]): string {
  return paths
    .filter(path => path !== '' && !CONTROL_CHARACTERS.test(path))
    .map(path => path.replace(SHELL_SPECIAL, '\\$&'))
    .join(' ')
}
