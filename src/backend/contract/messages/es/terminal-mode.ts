/*
 * Provides the Spanish texts for a session whose agent runs as a program in a terminal. The notice
 * entries explain why a prompt or message is waiting, was not sent or may not have arrived, and
 * the delivery entries offer what to do with it: send it now, take it back, discard it or use
 * another session. Later groups cover typing, attachments and dictation, starting or resuming the
 * program, reading replies aloud, and agents whose hooks have stopped reporting. Titles, causes
 * and reasons are separate entries, so each has to read as a complete text by itself.
 */
import type { TranslationOf } from '../catalog.ts'
import type { terminalMode as english } from '../en/terminal-mode.ts'

/**
 * Here `as const satisfies` replaces the type annotation: the object is still checked against the
 * English shape, but keeps its own literal, read-only types. In heldDetailMore, {count} is the
 * number of further messages, so at least two are waiting and both forms use «esperan»: one extra
 * gives «Un mensaje de Ana y 1 más esperan.» The text of tip.progress has no percent sign, so the
 * value must bring it, as in «40 % completado». The silent and silentViewer texts differ in their
 * ending, since the second sends the user to the computer where the agent runs.
 */
export const terminalMode = {
  'chat.terminalMode.notice.causePromptTooLong': 'Es demasiado largo para escribirlo en {name}.',
  'chat.terminalMode.notice.causeVersionUnreadable':
    'No se puede leer la versión de {name}, así que no se sabe si acepta prompts.',
  'chat.terminalMode.notice.checkTerminal': 'Revisa el terminal.',
  'chat.terminalMode.notice.heldDetail': 'Un mensaje de {sender} espera.',
  'chat.terminalMode.notice.heldDetailMore': {
    one: 'Un mensaje de {sender} y {count} más esperan.',
    other: 'Un mensaje de {sender} y {count} más esperan.',
  },
  'chat.terminalMode.notice.heldTitle': 'La línea de entrada del terminal tiene texto.',
  'chat.terminalMode.notice.messageNotSent': 'Tu mensaje no se ha enviado.',
  'chat.terminalMode.notice.promptNotSent': 'El prompt no se ha enviado a {name}.',
  'chat.terminalMode.notice.promptStaged': 'El prompt espera hasta que {name} esté listo.',
  'chat.terminalMode.notice.reason.overrideBlocked': 'Tu organización no permite una de sus opciones.',
  'chat.terminalMode.notice.reason.pasteRejected': 'El programa no aceptó el texto.',
  'chat.terminalMode.notice.reason.sendCancelled': 'Se canceló por el camino.',
  'chat.terminalMode.notice.reason.stagedWaiting': 'Un prompt anterior sigue esperando su envío.',
  'chat.terminalMode.notice.unconfirmed': 'No se sabe si {name} ha recibido el prompt.',

  'chat.terminalMode.delivery.copied': 'Prompt copiado al portapapeles.',
  'chat.terminalMode.delivery.copy': 'Copiar texto',
  'chat.terminalMode.delivery.discard': 'Descartar',
  'chat.terminalMode.delivery.discardFailed': 'No se pudo descartar el prompt',
  'chat.terminalMode.delivery.discardTip': 'El texto del prompt se perderá para siempre.',
  'chat.terminalMode.delivery.discardTitle': '¿Descartar este prompt?',
  'chat.terminalMode.delivery.label': 'Prompt en camino',
  'chat.terminalMode.delivery.loadFailed': 'No se pudo recuperar el prompt',
  'chat.terminalMode.delivery.notSentNow': 'El prompt no se pudo enviar ahora. Revisa el terminal.',
  'chat.terminalMode.delivery.putBack': 'Devolver',
  'chat.terminalMode.delivery.sendNow': 'Enviar ahora',
  'chat.terminalMode.delivery.startFailed': 'No se pudo iniciar otra sesión',
  'chat.terminalMode.delivery.startNew': 'Enviar en otra sesión',
  'chat.terminalMode.delivery.takeBack': 'Recuperar',
  'chat.terminalMode.delivery.tooMany':
    'Hay demasiados prompts anteriores pendientes. Devuélvelos o descártalos antes.',
  'chat.terminalMode.recovery.commentsNotCarried': 'Los comentarios se quedan en la sesión anterior',

  'chat.terminalMode.composer.hide': 'Escribir en el terminal',
  'chat.terminalMode.composer.show': 'Escribir un prompt',
  'chat.terminalMode.attachFailed': 'No se pudo adjuntar {name}',
  'chat.terminalMode.attachRefused': 'El programa no acepta archivos ahora. Revisa el terminal.',
  'chat.terminalMode.dictation.clearUnsupported': 'Solo una persona puede vaciar la línea de entrada del programa',
  'chat.terminalMode.dictation.label': 'Dictado',
  'chat.terminalMode.dictation.listening': 'Escuchando…',

  'chat.terminalMode.start.restarting': 'Reiniciando {name}…',
  'chat.terminalMode.start.resuming': 'Reanudando {name}…',
  'chat.terminalMode.start.starting': 'Iniciando {name}…',
  'chat.terminalMode.start.switching': 'Cambiando la cuenta de {name}…',

  'chat.collapsed.reply': 'Responder',
  'chat.readAloud.continuous': 'Leer las respuestas en voz alta',
  'chat.readAloud.continuousHint': 'Cada respuesta nueva de esta sesión se lee al llegar.',
  'hookHealth.session.failed': 'No se pudieron reparar los hooks de {agent}. Reinicia la sesión o actualiza {agent}.',
  'hookHealth.session.label': 'Sin señales',
  'hookHealth.session.repaired': 'Los hooks vuelven a estar en su sitio. {agent} los usará desde su próximo inicio.',
  'hookHealth.session.silent':
    '{agent} no le dice a Orvane lo que hace, así que su estado puede mostrarse tarde. Sus hooks se pueden reparar.',
  'hookHealth.session.silentViewer':
    '{agent} no le dice a Orvane lo que hace, así que su estado puede mostrarse tarde. Repara sus hooks en el equipo donde se ejecuta.',
  'hookHealth.session.title': 'Sin señales de {agent}',
  'hookHealth.toast.action': 'Reparar hooks',
  'hookHealth.toast.failed': 'No se pudieron reparar los hooks.',
  'hookHealth.toast.message': 'Lo que se muestra de su trabajo puede llegar tarde hasta que se reparen sus hooks.',
  'hookHealth.toast.repaired': 'Los hooks vuelven a estar en su sitio y se usarán desde el próximo inicio.',
  'programStatus.tip.hidden': { one: '{count} más', other: '{count} más' },
  'programStatus.tip.progress': '{percent} completado',
} as const satisfies TranslationOf<typeof english>
