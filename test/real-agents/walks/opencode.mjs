// What is OpenCode's own in the walk.

export const newConversation = ['/new', '\r']

export const panels = {
  'the commands (Ctrl+P)': ['\x10'],
  '/sessions': ['/sessions', '\r'],
  '/models': ['/models', '\r'],
  '/themes': ['/themes', '\r'],
  '/help': ['/help', '\r'],
}

export const day = {
  sessions: [{ letter: 'A' }, { letter: 'B' }, { letter: 'C', folder: 'other' }],
  work: ['todo', 'run: ls'],
  // They are answered in the terminal.
  questions: {
    'choice: 4': ['Which colour shall the button have?'],
    choices: ['Tick the pages that get it.'],
  },
  isDisturbed: true,
  changes: () => [{ keys: newConversation, begins: true }, { keys: ['/compact', '\r'] }],
}

export const steps = {}
