/** Where reports of feedback say they come from, whichever page they were written on. */
export const FEEDBACK_RELAY_ORIGIN = 'https://orvane.com'
