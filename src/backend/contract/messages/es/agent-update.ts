import type { TranslationOf } from '../catalog.ts'
import type { agentUpdate as english } from '../en/agent-update.ts'

export const agentUpdate: TranslationOf<typeof english> = {
  'agentUpdate.card.dismiss': 'Ahora no',
  'agentUpdate.card.failedMany': {
    one: 'No se pudo actualizar {count} agente',
    other: 'No se pudieron actualizar {count} agentes',
  },
  'agentUpdate.card.failedOne': 'No se pudo actualizar {name}',
  'agentUpdate.card.label': 'Actualizaciones de agentes',
  'agentUpdate.card.retry': 'Reintentar',
  'agentUpdate.card.running': 'Las sesiones en marcha conservan la versión con la que empezaron.',
  'agentUpdate.card.settings': 'Ajustes de agentes',
  'agentUpdate.card.titleMany': {
    one: '{count} agente tiene una versión nueva',
    other: '{count} agentes tienen versiones nuevas',
  },
  'agentUpdate.card.titleOne': '{name} tiene una versión nueva',
  'agentUpdate.card.update': 'Actualizar',
  'agentUpdate.card.updating': 'Actualizando agentes…',
  'agentUpdate.chip.failedMany': 'No se pudieron actualizar {names}',
  'agentUpdate.chip.failedOne': 'No se pudo actualizar {name}',
  'agentUpdate.chip.pending': 'Actualizaciones para {names}',
  'agentUpdate.chip.updating': 'Actualizando agentes…',
  'agentUpdate.failed': 'No se pudo actualizar el agente',
  'agentUpdate.old.atWork': 'Las que están trabajando siguen como están. Reinícialas cuando acaben.',
  'agentUpdate.old.restart': { one: 'Reiniciarla', other: 'Reiniciar {count}' },
  'agentUpdate.old.title': {
    one: 'Una sesión sigue con la versión anterior de {name}',
    other: '{count} sesiones siguen con la versión anterior de {name}',
  },
}
