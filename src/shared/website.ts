/** The maker's own. */
export const WEBSITE_URL = 'https://orvane.com'
