/*
 * Names the settings pages in Spanish, one short title per page key, plus two headings for tasks.
 */
import type { TranslationOf } from '../catalog.ts'
import type { settingsPages as english } from '../en/settings-pages.ts'

/**
 * The page part of a key, such as agent-tools, is an identifier and stays in English; just the
 * value is translated. «Tareas» is stored under two keys, so a change of wording has to be made in
 * both.
 */
export const settingsPages: TranslationOf<typeof english> = {
  'settings.page.account': 'Cuenta',
  'settings.page.agents': 'Agentes',
  'settings.page.agent-tools': 'Herramientas de los agentes',
  'settings.page.approvals': 'Aprobaciones',
  'settings.page.repositories': 'Repositorios',
  'settings.page.integrations': 'Integraciones',
  'settings.page.tasks': 'Tareas',
  'settings.page.actions': 'Acciones',
  'settings.page.general': 'General',
  'settings.page.profiles': 'Perfiles',
  'settings.page.notifications': 'Notificaciones',
  'settings.page.appearance': 'Aspecto',
  'settings.page.chat-terminal': 'Chat y terminal',
  'settings.page.voice': 'Voz',
  'settings.page.keyboard-shortcuts': 'Atajos de teclado',
  'settings.page.advanced': 'Avanzado',
  'settings.page.remote-environments': 'Entornos remotos',
  'settings.page.remote-access': 'Acceso remoto',
  'settings.page.updates': 'Actualizaciones',
  'settings.page.help': 'Ayuda',
  'settings.tasks.newTasks': 'Tareas nuevas',
  'settings.tasks.title': 'Tareas',
}
