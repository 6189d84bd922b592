const FOOTER = '\n\nBase directory for this skill: '
const FOOTER_REST =
  /([^\r\n]*)\r?\nRelative paths in this skill \(e\.g\., scripts\/, references\/\) are relative to this base directory\.\r?\n\r?\n/y
const SKILL_NAME = /^(?=.{1,64}$)[a-z0-9]+(?:-[a-z0-9]+)*$/

/**
 * OpenCode sends a skill's whole instructions as the prompt, with a footer that names the skill's folder and then
 * what the person typed. This is the command as the person typed it; any other prompt stays as it is.
 */
export function opencodeSkillInvocation(prompt: string): string {
  for (let at = prompt.lastIndexOf(FOOTER); at >= 0; at = at > 0 ? prompt.lastIndexOf(FOOTER, at - 1) : -1) {
    FOOTER_REST.lastIndex = at + FOOTER.length
    const folder = FOOTER_REST.exec(prompt)?.[1]
    if (folder === undefined) continue
    const name = folder.split(/[\\/]/).at(-1)!
    const typed = prompt.slice(FOOTER_REST.lastIndex)
    if (!SKILL_NAME.test(name)) return prompt
    return typed.trim() === '' ? `/${name}` : `/${name} ${typed}`
  }
  return prompt
}
