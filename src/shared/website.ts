import * as project from '../../package.json'

/** Where the maker of a build can be reached: `homepage` and `bugs` of its package.json. A build may name neither. */
const { homepage, bugs }: { name: string; homepage?: string; bugs?: { url?: string } } = project

export const WEBSITE_URL = homepage?.replace(/\/+$/, '') ?? null
export const ISSUES_URL = bugs?.url ?? null
