// What is Claude Code's own in the walk.

export const newConversation = ['/clear', '\r']

export const panels = {
  '/config': ['/config', '\r'],
  '/resume': ['/resume', '\r'],
  '/usage': ['/usage', '\r'],
  '/memory': ['/memory', '\r'],
  '/hooks': ['/hooks', '\r'],
  '/tasks': ['/tasks', '\r'],
  '/model': ['/model', '\r'],
  '/permissions': ['/permissions', '\r'],
  '/btw': ['/btw what is this', '\r'],
  'the transcript (Ctrl+O)': ['\x0f'],
}

export const steps = {}
