/*
 * Supplies the Spanish text around a running, stopped or external session. The card messages work
 * together: a badge names the state in a few words, a sentence explains it, a hint adds what to
 * check, and an action labels the button that deals with it. Further groups cover resuming, the
 * turn in progress, subagents, waiting for limits, retrying a failed turn, conversations held in
 * another program, permission levels and notifications. Their keys use several prefixes, so
 * related texts may sit apart.
 */
import type { TranslationOf } from '../catalog.ts'
import type { sessionView as english } from '../en/session-view.ts'

/**
 * States agree with the feminine 'sesión': 'Archivada', 'Suspendida', 'Detenida'. The three
 * unresumable sentences share a cause and differ in the step they offer: archive, delete or
 * discard. The retry tip adds its own full stop, so {reason} comes without one: 'Sin conexión' on
 * attempt 2 of 5 gives 'Sin conexión. Intento 2 de 5.' quietRunning writes 'min', which suits 1
 * and 10 alike and needs no plural. Continuing an external conversation stops the other program,
 * while forking leaves it alone, so keep the two tips distinct.
 */
export const sessionView: TranslationOf<typeof english> = {
  'chat.promptInterrupted': 'Aquí interrumpiste al agente',
  'session.card.action.agentSettings': 'Ajustes del agente',
  'session.card.action.archive': 'Archivar',
  'session.card.action.delete': 'Eliminar la sesión',
  'session.card.action.remakeFolder': 'Volver a crear la carpeta',
  'session.card.action.restart': 'Reiniciar',
  'session.card.action.resume': 'Reanudar',
  'session.card.action.resumeAnyway': 'Reanudar de todos modos',
  'session.card.action.startNew': 'Iniciar una sesión nueva',
  'session.card.badge.cantStart': 'No puede iniciarse',
  'session.card.badge.disconnected': 'Desconectada',
  'session.card.badge.folderMissing': 'Falta la carpeta',
  'session.card.badge.folderRemoved': 'Carpeta eliminada',
  'session.card.badge.signInFailed': 'Error al iniciar sesión',
  'session.card.badge.unableToResume': 'No se puede reanudar',
  'session.card.hint.agentRemoved':
    'Este agente se quitó de los ajustes. Para continuar con otro, elige «{action}» en el menú de la sesión.',
  'session.card.hint.checkCommand':
    'Comprueba que su comando y sus argumentos inicien un programa que hable el Agent Client Protocol.',
  'session.card.hint.output': 'Esto es lo que dijo:',
  'session.card.sentence.archivedFolderRemoved':
    'La carpeta se eliminó al archivar la tarea. Al reanudar se crea una nueva.',
  'session.card.sentence.archivedWorktreeRemoved':
    'El worktree se eliminó al archivar la tarea. Al reanudar se crea uno nuevo.',
  'session.card.sentence.authFailed': '{name} no ha iniciado sesión. Inicia sesión para continuar.',
  'session.card.sentence.binaryMissing':
    'No se encuentra {name} en este equipo. Instálalo o corrige su comando y reinicia esta sesión.',
  'session.card.sentence.ended':
    'Orvane no pudo confirmar que el agente se haya detenido. Comprueba si sigue en marcha antes de reiniciarlo.',
  'session.card.sentence.folderMissing':
    'La carpeta de esta sesión no está. Devuélvela a su sitio y reinicia, o inicia una sesión en otra carpeta.',
  'session.card.sentence.incompatibleRuntime':
    'La versión instalada de {name} no funciona con Orvane. Actualízala y reinicia esta sesión.',
  'session.card.sentence.processEnded':
    '{name} terminó de forma inesperada. Envía un mensaje o reinícialo para continuar.',
  'session.card.sentence.startNewConversation':
    'No se puede continuar esta conversación. Inicia una sesión nueva para seguir desde aquí.',
  'session.card.sentence.stoppedWithArchivedTask': 'La sesión se detuvo al archivar su tarea.',
  'session.card.sentence.unresumableArchive': '{name} no puede continuar esta conversación. Puedes archivarla.',
  'session.card.sentence.unresumableDelete': '{name} no puede continuar esta conversación. Puedes eliminarla.',
  'session.card.sentence.unresumableDiscard':
    '{name} no puede continuar la conversación importada. Puedes descartarla.',
  'session.card.sentence.worktreeCleanedUp':
    'El worktree de esta sesión se eliminó en una limpieza. Al reanudar se vuelve a crear, en su rama.',
  'session.dormant.orbiterReconnectFailed':
    'Orvane no pudo llegar al proceso en segundo plano de esta sesión. Reanúdala para seguir donde quedó.',

  'chat.resume.archived.since': 'Archivada {when}',
  'chat.resume.archived.sinceUnknown': 'Archivada',
  'chat.resume.placeholder': 'Reanuda la sesión para volver a escribir a su agente.',
  'chat.resume.asleep': 'Suspendida',
  'chat.resume.asleepIdle': 'Suspendida desde hace {duration}',
  'chat.resume.external.from': 'Última actividad: {when}',
  'chat.resume.resumeOn': 'Reanudar con {account}',
  'chat.resume.stopped': 'Detenida {when}',
  'session.restart.pending': 'Reiniciando…',
  'session.resume.pending': 'Reanudando…',

  'chat.announce.afterTurn': 'Tu mensaje se enviará después de este turno',
  'chat.announce.steered': 'Tu mensaje entró en el turno en curso',
  'chat.launchWait.gaveUpStart': 'Sigue esperando, o detén {name} y comprueba que hable el Agent Client Protocol.',
  'chat.startingAgent': 'Iniciando {name}…',
  'chat.stopTurn': 'Detener',
  'chat.subagent': 'Subagente',
  'chat.subagentPane.message': 'Escribir a este subagente',
  'chat.subagentPane.notDelivered': '{name} no recibió tu mensaje. Había terminado o no se pudo contactar.',
  'chat.subagentPane.open': 'Abrir el subagente',
  'chat.subagentPane.send': 'Enviar',
  'chat.subagentPane.stop': 'Detener',
  'chat.subagentPane.stopFailed': 'No se pudo detener {name}',
  'chat.subagentPane.stopping': 'Deteniendo…',
  'chat.subagentPane.stopViaParent': 'Pedir al agente que lo detenga',
  'chat.working': 'Trabajando…',
  'session.authRecovered': 'Se ha vuelto a iniciar sesión. Puedes continuar.',
  'session.terminalMode.body': 'Su programa no está en marcha ahora.',
  'session.terminalMode.title': '{name} se ejecuta en un terminal',

  'session.limitWait.unknown': 'Esperando el límite de uso',
  'session.limitWait.until': 'Esperando hasta {time}',
  'session.turnRetry.keep': 'Seguir reintentando',
  'session.turnRetry.retry': 'Reintentar',
  'session.turnRetry.retryNow': 'Reintentar ahora',
  'session.turnRetry.retryTip': 'Vuelve a enviar el turno que falló',
  'session.turnRetry.stop': 'Dejar de reintentar',
  'session.turnRetryWait.at': 'Reintento a las {time}',
  'session.turnRetryWait.now': 'Reintentando',
  'session.turnRetryWait.tip': '{reason}. Intento {attempt} de {max}.',

  'agent.externalView.continue': 'Continuar aquí',
  'agent.externalView.continueOn': 'Continuar con {account}',
  'agent.externalView.continueTip': 'Detiene el otro programa y continúa la conversación en Orvane',
  'agent.externalView.continuedHere': 'La conversación continúa aquí',
  'agent.externalView.fork': 'Bifurcar',
  'agent.externalView.forkOn': 'Bifurcar con {account}',
  'agent.externalView.forkTip': 'Continúa con una copia de la conversación y no toca el otro programa',
  'agent.externalView.forked': 'Una copia de la conversación continúa en una sesión nueva',
  'agent.externalView.moveFailed': 'No se pudo traer la conversación',
  'agent.externalView.quietRunning': 'El agente está en marcha y lleva {minutes} min en silencio',
  'agent.externalView.readyHere': 'La conversación está lista aquí',
  'orv.empty.external.lead': 'A la escucha',
  'orv.empty.external.line': 'Esta conversación ocurre en otro programa. Lo que se diga ahí aparece aquí.',

  'session.permissionLevel.ask': 'Preguntar antes',
  'session.permissionLevel.auto': 'Automático',
  'session.permissionLevel.edit': 'Editar archivos',
  'session.permissionLevel.full': 'Acceso completo',
  'session.permissionLevel.plan': 'Solo planificar',
  'settings.agents.mode.chatTitle': 'Chat',
  'settings.agents.mode.terminalTitle': 'Terminal',

  'notification.answerInTerminal': 'Responde en el terminal',
  'notification.permission.title': 'Necesita tu permiso',
  'notification.plan.title': 'Plan listo para revisar',
  'notification.program.hint.auth': 'Inicia sesión en el terminal',
  'notification.program.hint.permission': 'Permítelo o deniégalo en el terminal',
  'notification.program.hint.waiting': 'Abre el terminal para ver qué necesita',
  'notification.program.title.auth': 'Necesita que inicies sesión',
  'notification.program.title.waiting': 'Te espera',
  'notification.question.title': 'Tiene una pregunta',
}
