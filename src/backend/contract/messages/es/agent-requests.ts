import type { TranslationOf } from '../catalog.ts'
import type { agentRequests as english } from '../en/agent-requests.ts'

export const agentRequests: TranslationOf<typeof english> = {
  'askOrvane.ui.done': 'Hecho: {label}',
  'askOrvane.ui.keptDialog': 'Preguntar a Orvane dejó la ventana como está porque hay un diálogo abierto.',
  'askOrvane.ui.keptTyping': 'Preguntar a Orvane dejó la ventana como está porque estás escribiendo.',
  'askOrvane.ui.showing': 'Mostrando {label}',
  'askOrvane.ui.target.note': 'la nota',
  'askOrvane.ui.target.session': 'la sesión',
  'askOrvane.ui.target.setting': 'el ajuste',
  'askOrvane.ui.target.task': 'la tarea',
  'askOrvane.ui.target.view': 'la vista',
  'settings.applied': '{label} cambió de {from} a {to}',
  'settings.undoFailed': 'No se pudo restablecer {label}',
}
