/*
 * Names the states of a program in Spanish, from idle to blocked, with a separate wording for each
 * known reason to be blocked.
 */
import type { TranslationOf } from '../catalog.ts'
import type { programStatus as english } from '../en/program-status.ts'

/**
 * Plain blocked ('Te espera') gives no reason, unlike its three longer variants. Several texts
 * repeat notification.program.status.* in notification.ts, so reword both together.
 */
export const programStatus: TranslationOf<typeof english> = {
  'programStatus.state.idle': 'Inactivo',
  'programStatus.state.working': 'Trabajando',
  'programStatus.state.done': 'Terminado',
  'programStatus.state.error': 'Ha fallado',
  'programStatus.state.blocked': 'Te espera',
  'programStatus.state.blockedPermission': 'Necesita permiso',
  'programStatus.state.blockedQuestion': 'Tiene una pregunta',
  'programStatus.state.blockedAuth': 'Necesita que inicies sesión',
}
