/*
 * Holds the Spanish texts of the start page, which lists tasks, sessions without a task and
 * archived ones.
 */
import type { TranslationOf } from '../catalog.ts'
import type { home as english } from '../en/home.ts'

/**
 * Three search results stay distinct: no archived task matches, just archived ones match, or
 * nothing was found but part of the search could not be done. The last must not sound final. The
 * archived count sits in parentheses, so "Archivadas (1)" needs no plural forms.
 */
export const home: TranslationOf<typeof english> = {
  'home.archived': 'Archivadas ({count})',
  'home.archivedSessions': 'Sesiones archivadas sin tarea',
  'home.archivedTasks': 'Tareas archivadas',
  'home.back': 'Volver a todas las tareas',
  'home.gone': 'Puede que se haya eliminado en otra ventana.',
  'home.noArchivedSessions': 'No hay sesiones archivadas.',
  'home.noSessions': 'Todas las sesiones pertenecen a tareas.',
  'home.noTasks': 'Aquí verás tus tareas. Escribe arriba qué hay que hacer.',
  'home.notStarted': 'Sin empezar',
  'home.nothingArchivedFound': 'Ninguna tarea archivada tiene estas palabras.',
  'home.nothingFoundSoFar': 'No se ha encontrado nada, pero no se ha podido buscar en todo.',
  'home.onlyArchivedFound': 'Solo hay tareas archivadas con estas palabras.',
  'home.restore': 'Restaurar',
  'home.sessionMenu': 'Acciones de la sesión',
  'home.sessions': 'Sesiones sin tarea',
  'home.showMore': 'Mostrar más',
  'home.tasks': 'Tareas',
  'home.title': 'Empezar o continuar una tarea',
}
