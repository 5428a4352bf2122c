/*
 * Words the Spanish permission prompt: the question, the buttons that answer it and the outcome
 * left behind afterwards. The question depends on the kind of action, with ask.other covering a
 * tool that fits none of the named kinds.
 */
import type { TranslationOf } from '../catalog.ts'
import type { permission as english } from '../en/permission.ts'

/**
 * Buttons are infinitives ('Permitir', 'Denegar') and outcomes are participles ('Permitido',
 * 'Denegado'), so the two sets can't be swapped. Slots come last in the longer labels: folders
 * 'docs' gives 'Permitir y añadir docs'. entireTool is a lower-case fragment meant to sit inside
 * other text.
 */
export const permission: TranslationOf<typeof english> = {
  'permission.abandoned': 'Ya no está en espera',
  'permission.allow': 'Permitir',
  'permission.allowAlways': 'Permitir siempre',
  'permission.allowAndAddFolders': 'Permitir y añadir {folders}',
  'permission.allowAndApplySuggestion': 'Permitir y cambiar los permisos como se sugiere',
  'permission.allowAndSetMode': 'Permitir y pasar a {mode}',
  'permission.allowSession': 'Permitir en esta sesión',
  'permission.allowed': 'Permitido',
  'permission.alwaysAllowRules': 'Permitir siempre {rules}',
  'permission.answersLabel': 'Tu respuesta',
  'permission.ask.delete': '¿Permitir que el agente elimine esto?',
  'permission.ask.edit': '¿Permitir este cambio?',
  'permission.ask.execute': '¿Permitir este comando?',
  'permission.ask.fetch': '¿Permitir que el agente abra esta dirección?',
  'permission.ask.move': '¿Permitir que el agente mueva esto?',
  'permission.ask.other': '¿Permitir que el agente use esta herramienta?',
  'permission.ask.plan': '¿Seguir adelante con este plan?',
  'permission.ask.read': '¿Permitir que el agente lea esto?',
  'permission.ask.search': '¿Permitir esta búsqueda?',
  'permission.denied': 'Denegado',
  'permission.entireTool': 'todos sus usos',
  'permission.reject': 'Denegar',
  'permission.rejectAlways': 'Denegar siempre',
  'permission.rulesLabel': 'Qué abarca «siempre»',
}
