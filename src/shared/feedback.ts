import { WEBSITE_URL } from './website'

/** Where reports of feedback say they come from, whichever page they were written on. */
export const FEEDBACK_RELAY_ORIGIN = WEBSITE_URL
