// What is Codex's own in the walk.

export const newConversation = ['/new', '\r']

export const panels = {
  '/status': ['/status', '\r'],
  '/resume': ['/resume', '\r'],
  '/model': ['/model', '\r'],
  '/permissions': ['/permissions', '\r'],
  '/review': ['/review', '\r'],
  'the transcript (Ctrl+T)': ['\x14'],
}

export const steps = {}
