/*
 * Holds the Spanish texts for conversations started in other programs: finding them, previewing
 * them, and continuing them in Orvane or in a task. The keys carry several prefixes, among them
 * "agent.", "session." and "taskDetail.", so they are grouped by subject and not by screen.
 */
import type { TranslationOf } from '../catalog.ts'
import type { externalConversations as english } from '../en/external-conversations.ts'

/**
 * The confirmation has two bodies. The plain one asks the user to carry on here and no longer in
 * the other program; the active one also warns that the agent working there will stop. Keep that
 * warning when rewording. Labels such as "Buscarlas" and "a partir de ella" use feminine pronouns,
 * which need a feminine noun like "conversaciones" or "sesión" nearby.
 */
export const externalConversations: TranslationOf<typeof english> = {
  'agent.externalView.confirmContinueHere.body':
    'La conversación sigue en Orvane. Continúala aquí y ya no en el otro programa.',
  'agent.externalView.confirmContinueHere.bodyActive':
    'El agente está trabajando en el otro programa. Allí se detiene y la conversación sigue en Orvane.',
  'agent.externalView.confirmContinueHere.confirm': 'Continuar aquí',
  'agent.externalView.confirmContinueHere.title': '¿Continuar esta conversación aquí?',
  'continueExternal.backToSession': 'Volver a la sesión nueva',
  'continueExternal.empty': 'No se encontró ninguna conversación en estas carpetas.',
  'continueExternal.emptySearch': 'Ninguna conversación coincide.',
  'continueExternal.looking': 'Buscando conversaciones…',
  'continueExternal.noPreview': 'Esta conversación no se puede mostrar antes de continuarla.',
  'continueExternal.past': 'Se pueden continuar',
  'continueExternal.running': 'En curso',
  'continueExternal.search': 'Buscar conversaciones',
  'continueExternal.untitled': 'Conversación sin título',
  'externalSessions.turnOn': 'Buscarlas',
  'session.createTask.action': 'Crear una tarea a partir de ella',
  'taskDetail.rail.externalContinueInTask': 'Continuar en esta tarea',
  'taskDetail.rail.externalContinueUnavailable': 'El programa aún no ha guardado esta conversación',
  'taskDetail.rail.externalCopySessionId': 'Copiar el ID de la sesión',
  'taskDetail.rail.externalCopyWorkingDirectory': 'Copiar el directorio de trabajo',
  'taskDetail.rail.externalFlightPending': 'Se está trasladando otra conversación',
  'taskDetail.rail.externalOpenPreview': 'Abrir vista previa',
  'taskDetail.rail.sessionInOtherTask': 'La sesión pertenece a la tarea «{task}»',
}
