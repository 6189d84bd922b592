// What is OpenCode's own in the walk.

export const newConversation = ['/new', '\r']

export const panels = {
  'the commands (Ctrl+P)': ['\x10'],
  '/sessions': ['/sessions', '\r'],
  '/models': ['/models', '\r'],
  '/themes': ['/themes', '\r'],
  '/help': ['/help', '\r'],
}

export const steps = {}
