/*
 * Words the Spanish notices about usage limits, failing turns, programs in terminals, setup
 * commands, branches, task naming and sessions whose end is unconfirmed. Most are split into a
 * title that states what happened and a body or status that says what follows for the user. The
 * keys start with 'notification.', the prefix notification.ts also uses, so look in both modules
 * before adding or renaming one.
 */
import type { TranslationOf } from '../catalog.ts'
import type { pageNotices as english } from '../en/page-notices.ts'

/**
 * Limit keys ending in At carry the reset time in {when}, and their partners without At say the
 * same when there is no time to give. {when} follows a colon in each of them, so a date or a
 * relative time fits without a preposition. The skipped message is a plural pair: one command
 * gives 'No se ha ejecutado el comando siguiente.' without a number, three give 'No se han
 * ejecutado los 3 comandos siguientes.' In refusedFetch.body nothing follows {reason}, so the
 * reason brings its own full stop.
 */
export const pageNotices: TranslationOf<typeof english> = {
  'notification.limit.reachedWeekly': '{account} ha alcanzado su límite semanal',
  'notification.limit.reachedFiveHour': '{account} ha alcanzado su límite de cinco horas',
  'notification.limit.reachedUsage': '{account} ha alcanzado su límite de uso',
  'notification.limit.ask': 'Elige cómo continúa la sesión.',
  'notification.limit.askAt': 'Elige cómo continúa la sesión. El límite se restablece: {when}.',
  'notification.limit.noOtherAccount':
    '{agent} no tiene otra cuenta, así que la sesión espera a que se restablezca el límite.',
  'notification.limit.noOtherAccountAt':
    '{agent} no tiene otra cuenta, así que la sesión espera a que se restablezca el límite: {when}.',
  'notification.limit.waiting': 'La sesión continúa cuando se restablezca el límite.',
  'notification.limit.waitingAt': 'La sesión continúa cuando se restablezca el límite: {when}.',
  'notification.limit.moved': 'La sesión continúa con {account}.',
  'notification.limit.deferred': 'La sesión pasa a {account} cuando termine el trabajo en curso.',
  'notification.limit.noRoom': 'A ninguna cuenta le queda uso. La sesión espera a que se restablezca un límite.',
  'notification.limit.noRoomAt': 'A ninguna cuenta le queda uso hasta el próximo restablecimiento: {when}.',
  'notification.limit.failed': 'La sesión no ha podido pasar a {account}.',
  'notification.limit.failedAt': 'La sesión no ha podido pasar a {account}. El límite se restablece: {when}.',
  'notification.turnRetry.status': 'Sigue fallando',
  'notification.program.approveIn': 'Permítelo o deniégalo en {terminal}',
  'notification.program.answerIn': 'Responde en {terminal}',
  'notification.program.signInFrom': 'Inicia sesión desde {terminal}',
  'notification.program.checkIn': 'Mira qué necesita en {terminal}',
  'notification.program.finishedIn': 'Ha terminado en {terminal}',
  'notification.program.failedIn': 'Ha fallado en {terminal}',
  'notification.setupCommand.failed': '{command} ha fallado en {worktree}',
  'notification.setupCommand.exitCode': 'Ha terminado con el código {code}.',
  'notification.setupCommand.skipped': {
    one: 'No se ha ejecutado el comando siguiente.',
    other: 'No se han ejecutado los {count} comandos siguientes.',
  },
  'notification.divertedBranch.title': '{branch} se ha dejado como está',
  'notification.divertedBranch.body':
    'Tiene commits que faltan en la pull request, así que la tarea trabaja en {divertedTo}.',
  'notification.taskNaming.title': 'Tu modelo de lenguaje no pudo nombrar la tarea',
  'notification.taskNaming.body':
    'Las tareas conservan como nombre las primeras palabras de su prompt. El modelo está en los ajustes, en {page}.',
  'notification.refusedFetch.title': 'No se pudo hacer fetch de {branch}',
  'notification.refusedFetch.body': 'Las tareas parten del último fetch. {reason}',
  'notification.abandonedTerminal.title': 'Es posible que {label} siga en marcha',
  'notification.abandonedTerminal.body':
    'Su terminal está cerrado, pero nada confirma que sus programas hayan terminado.',
  'notification.abandonedTerminal.process':
    'Su terminal está cerrado, pero nada confirma que el proceso {pid} haya terminado.',
  'notification.unconfirmedEnd.body': 'Su sesión está cerrada, pero nada confirma que su agente haya terminado.',
  'notification.unconfirmedEnd.process':
    'Su sesión está cerrada, pero nada confirma que el proceso {pid} haya terminado.',
  'notification.intro.title': 'Orvane te avisa cuando un agente te necesita',
  'notification.intro.body': 'Mientras tanto, puedes trabajar en otra cosa.',
}
