export const isMac = process.platform === 'darwin'

/** What Orvane's shortcuts are pressed with. Keys for the terminals' programs are pressed with Control everywhere. */
export const PRIMARY = isMac ? 'Meta' : 'Control'
