import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { shellWord } from '../login-shell/login-shell'

const SKILL_NAME = 'orvane-session'
/** Where agents look for skills, in the home folder. */
const SKILL_FOLDERS = ['.claude', '.agents', '.codex'].map(agent => join(agent, 'skills'))

export const isSkillInstalled = (home: string) =>
  SKILL_FOLDERS.some(folder => existsSync(join(home, folder, SKILL_NAME, 'SKILL.md')))

/**
 * What teaches agents and people to use the control API. Both ship with the application, which lies in `folder`.
 * Published addresses would take their place here.
 */
export class ControlApiGuides {
  constructor(private readonly folder: string) {}

  /** One line for the person's shell, which gives the skill to all their agents. */
  get skillCommand(): string {
    const files = [join(this.folder, 'skills', SKILL_NAME, 'SKILL.md'), this.page].map(shellWord).join(' ')
    const places = ['~/.claude/skills', '~/.agents/skills'].map(skills => `${skills}/${SKILL_NAME}`)
    const copies = places.map(place => `cp ${files} ${place}`)
    return [`mkdir -p ${places.join(' ')}`, ...copies].join(' && ')
  }

  get page(): string {
    return join(this.folder, 'docs', 'control-api.md')
  }
}
