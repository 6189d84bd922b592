/** What a sentence calls the machine that Orvane runs on. */
export const COMPUTER_WORD = process.platform === 'darwin' ? 'Mac' : 'computer'
