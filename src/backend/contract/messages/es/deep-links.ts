/*
 * Explains in Spanish what happened when a link into Orvane was opened, mainly when it could not
 * lead straight to its target. Most texts are notices, one group per outcome, such as a task not
 * found, several matching repositories or a session still waiting for its import. A group offers
 * its message in two shapes: a title, with a detail where there is a next step, and a single
 * sentence that says the same in one piece. Action labels and the texts for a link that leads to
 * another host complete the set.
 */
import type { TranslationOf } from '../catalog.ts'
import type { deepLinks as english } from '../en/deep-links.ts'

/**
 * Where a notice has a detail, its sentence is normally the title, a colon and the detail in lower
 * case: "Esta tarea tiene varios worktrees" and its advice become one line. Without a detail, the
 * sentence is the title plus a full stop. So an edit to one of them usually has to be repeated in
 * the others. Two groups also hold a second title, used with {repo} or for an item instead of a
 * task. The ambiguous-task texts have no singular, as ambiguity needs at least two matches. The
 * unnamed host is in lower case to fit mid-sentence: "El enlace lleva a otro equipo".
 */
export const deepLinks: TranslationOf<typeof english> = {
  'deepLink.sharingNotSetUp': 'Compartir tareas no está configurado en este Orvane.',
  'deepLink.failed': 'No se pudo abrir el enlace',
  'deepLink.importFailed': 'No se pudo importar la sesión',
  'deepLink.notice.action.connectProvider': 'Conectar {provider}',
  'deepLink.notice.action.openOnThisComputer': 'Abrir en este equipo',
  'deepLink.notice.action.openTask': 'Abrir tarea',
  'deepLink.notice.action.startTask': 'Iniciar una tarea',
  'deepLink.notice.notOnRemote.detail': 'Puede que esté en este equipo.',
  'deepLink.notice.notOnRemote.sentence': 'Eso no está en el equipo de esta ventana: puede que esté en este ordenador.',
  'deepLink.notice.notOnRemote.title': 'Eso no está en el equipo de esta ventana',
  'deepLink.notice.noteDeleted.sentence': 'Esta nota se eliminó.',
  'deepLink.notice.noteDeleted.title': 'Esta nota se eliminó',
  'deepLink.notice.noteNotFound.sentence': 'Esta nota no está en este perfil.',
  'deepLink.notice.noteNotFound.title': 'Esta nota no está en este perfil',
  'deepLink.notice.providerNotConnected.detail': 'Conéctalo para que la tarea pueda leer su elemento.',
  'deepLink.notice.providerNotConnected.sentence':
    '{provider} no está conectado: conéctalo para que la tarea pueda leer su elemento.',
  'deepLink.notice.providerNotConnected.title': '{provider} no está conectado',
  'deepLink.notice.repoAmbiguous.detail': 'Elige en cuál trabaja la tarea.',
  'deepLink.notice.repoAmbiguous.sentence':
    'Varios repositorios coinciden con este enlace: elige en cuál trabaja la tarea.',
  'deepLink.notice.repoAmbiguous.title': 'Varios repositorios coinciden con este enlace',
  'deepLink.notice.repoMissing.detail': 'Añádelo o elige otro lugar para la tarea.',
  'deepLink.notice.repoMissing.sentence':
    'El repositorio del enlace no está aquí: añádelo o elige otro lugar para la tarea.',
  'deepLink.notice.repoMissing.title': 'El repositorio del enlace no está aquí',
  'deepLink.notice.repoMissing.titleNamed': '{repo} no está aquí',
  'deepLink.notice.sessionAbsent.sentence': 'Este enlace no indica ninguna sesión.',
  'deepLink.notice.sessionAbsent.title': 'Este enlace no indica ninguna sesión',
  'deepLink.notice.sessionDetectionOff.detail': 'Actívalo y vuelve a abrir el enlace.',
  'deepLink.notice.sessionDetectionOff.sentence':
    'No se detectan las sesiones iniciadas en otro lugar: actívalo y vuelve a abrir el enlace.',
  'deepLink.notice.sessionDetectionOff.title': 'No se detectan las sesiones iniciadas en otro lugar',
  'deepLink.notice.sessionNotFound.sentence': 'No se encontró esta sesión.',
  'deepLink.notice.sessionNotFound.title': 'No se encontró esta sesión',
  'deepLink.notice.sessionOffHost.detail': 'Abre el enlace en el equipo donde se ejecuta.',
  'deepLink.notice.sessionOffHost.sentence':
    'Esta sesión aún no está en ninguna tarea: abre el enlace en el equipo donde se ejecuta.',
  'deepLink.notice.sessionOffHost.title': 'Esta sesión aún no está en ninguna tarea',
  'deepLink.notice.sessionQueued.detail': 'Se abrirá cuando termine la importación anterior.',
  'deepLink.notice.sessionQueued.sentence':
    'Esta sesión espera su importación: se abrirá cuando termine la importación anterior.',
  'deepLink.notice.sessionQueued.title': 'Esta sesión espera su importación',
  'deepLink.notice.sessionTasksUnavailable.detail': 'Vuelve a abrir el enlace en un momento.',
  'deepLink.notice.sessionTasksUnavailable.sentence':
    'Tus tareas aún no se han cargado: vuelve a abrir el enlace en un momento.',
  'deepLink.notice.sessionTasksUnavailable.title': 'Tus tareas aún no se han cargado',
  'deepLink.notice.sessionUnbound.detail': 'Vuelve a abrir el enlace cuando se haya iniciado.',
  'deepLink.notice.sessionUnbound.sentence':
    'El agente de esta sesión aún no ha respondido: vuelve a abrir el enlace cuando se haya iniciado.',
  'deepLink.notice.sessionUnbound.title': 'El agente de esta sesión aún no ha respondido',
  'deepLink.notice.taskAbsent.sentence': 'Este enlace no indica ninguna tarea.',
  'deepLink.notice.taskAbsent.title': 'Este enlace no indica ninguna tarea',
  'deepLink.notice.taskAmbiguous.detail': 'Abre la que buscas desde el tablero.',
  'deepLink.notice.taskAmbiguous.sentence':
    '{count} tareas coinciden con este enlace: abre la que buscas desde el tablero.',
  'deepLink.notice.taskAmbiguous.title': '{count} tareas coinciden con este enlace',
  'deepLink.notice.taskExists.sentence': 'Este elemento ya tiene una tarea.',
  'deepLink.notice.taskExists.title': 'Este elemento ya tiene una tarea',
  'deepLink.notice.taskNotFound.detail': 'Puede que se haya eliminado o que esté en otro perfil.',
  'deepLink.notice.taskNotFound.sentence':
    'No se encontró esta tarea: puede que se haya eliminado o que esté en otro perfil.',
  'deepLink.notice.taskNotFound.title': 'No se encontró esta tarea',
  'deepLink.notice.taskNotFound.titleForItem': 'Este elemento no tiene tarea',
  'deepLink.notice.worktreeAmbiguous.detail': 'Inicia la sesión desde la tarea, en el que quieras.',
  'deepLink.notice.worktreeAmbiguous.sentence':
    'Esta tarea tiene varios worktrees: inicia la sesión desde la tarea, en el que quieras.',
  'deepLink.notice.worktreeAmbiguous.title': 'Esta tarea tiene varios worktrees',
  'deepLink.notice.worktreeMissing.detail': 'Dale un worktree y vuelve a abrir el enlace.',
  'deepLink.notice.worktreeMissing.sentence':
    'Esta tarea no tiene dónde trabajar: dale un worktree y vuelve a abrir el enlace.',
  'deepLink.notice.worktreeMissing.title': 'Esta tarea no tiene dónde trabajar',
  'deepLink.settingNotFound': 'Esta ventana no tiene ese ajuste',
  'externalSessions.turnOnInSettings': 'Activar en los ajustes',
  'deepLink.window.message': 'Se abrirá una ventana en cuanto responda.',
  'deepLink.window.title': 'El enlace lleva a {host}',
  'deepLink.window.unnamedHost': 'otro equipo',
}
