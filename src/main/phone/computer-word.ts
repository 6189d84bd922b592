/** What a sentence on a phone calls the machine that Orvane runs on. */
export const COMPUTER_WORD = process.platform === 'darwin' ? 'Mac' : 'computer'
