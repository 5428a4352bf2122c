/*
 * Words the Spanish notices placed in a conversation when something changes around it: another
 * account, a new model, inbox items, the end of a usage limit, or a permission level capped by an
 * organization.
 */
import type { TranslationOf } from '../catalog.ts'
import type { sessionNotices as english } from '../en/session-notices.ts'

/**
 * The mode names are lower case because they go inside a sentence, as in 'sigue en el modo
 * edición'. modeLoweringFailedByOrg uses {from} twice, so both places must be filled.
 */
export const sessionNotices: TranslationOf<typeof english> = {
  'approvals.mode.auto': 'automático',
  'approvals.mode.edit': 'edición',
  'chat.accountMovedOther': 'La sesión continúa con otra cuenta.',
  'chat.inboxWake': {
    one: '{count} elemento nuevo de la bandeja de entrada ha despertado la sesión.',
    other: '{count} elementos nuevos de la bandeja de entrada han despertado la sesión.',
  },
  'chat.limitContinue': 'La sesión continúa donde la había detenido un límite de uso.',
  'chat.mcpReapplyDeclinedByOrg':
    '{org} permite como máximo {level}. Los cambios de MCP se aplicarán cuando cambies a {allowed} o a un nivel inferior y reinicies la sesión.',
  'chat.modeLoweringFailedByOrg':
    '{org} permite como máximo {level}, pero {agent} no ha podido salir de {from} y sigue en ese modo ({from}).',
  'chat.turnKeepsMode':
    '{agent} sigue en el modo {mode} hasta que termine este turno. Detén el turno para restringirlo de inmediato.',
  'chat.turnModelChanged': 'El modelo ha cambiado de {from} a {to}.',
}
