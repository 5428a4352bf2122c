/*
 * Holds the Spanish wording for notifications about agents and programs: what they wait for, how
 * they ended, and what became of an answer given from a push. Both imports are types and vanish at
 * runtime, so the module carries Spanish strings and nothing of the English text. Words in braces
 * are slots for the code that shows the message.
 */
import type { TranslationOf } from '../catalog.ts'
import type { notification as english } from '../en/notification.ts'

/**
 * Status texts leave out their subject so that they can follow a name: with task 'Login' and
 * status 'Ha fallado', titleWithTask reads 'Login: Ha fallado'. The three unpaired reasons differ
 * in their remedy: after remoteAccessOff the user turns access back on at the computer, while
 * deviceRemoved and unused ask for a new pairing.
 */
export const notification: TranslationOf<typeof english> = {
  'notification.descriptionOnRepo': '{adapter} en {repo}',
  'notification.descriptionOnRepoBranch': '{adapter} en {repo}, {branch}',
  'notification.program.status.done': 'Terminado',
  'notification.program.status.error': 'Ha fallado',
  'notification.program.status.permission': 'Necesita tu permiso',
  'notification.program.status.question': 'Tiene una pregunta',
  'notification.program.status.auth': 'Necesita que inicies sesión',
  'notification.program.status.waiting': 'Te espera',
  'notification.program.unnamed': 'Un programa',
  'notification.push.programIn': '{program} en {terminal}',
  'notification.push.unpaired.title': 'Este dispositivo ya no está emparejado',
  'notification.push.unpaired.remoteAccessOff':
    'El acceso remoto se ha desactivado en tu equipo. Actívalo ahí para volver a recibir notificaciones.',
  'notification.push.unpaired.deviceRemoved':
    'Este dispositivo se ha eliminado en tu equipo. Vuelve a emparejarlo para recibir notificaciones.',
  'notification.push.unpaired.unused':
    'Nadie lo ha usado durante unos meses. Vuelve a emparejarlo para recibir notificaciones.',
  'notification.titleWithTask': '{task}: {status}',
  'notification.push.answer.approved': 'Permitido',
  'notification.push.answer.denied': 'Denegado',
  'notification.push.answer.alreadyDecided': 'Esto ya se había respondido',
  'notification.push.answer.failed': 'Tu respuesta no ha llegado. Abre Orvane para responder.',
  'notification.push.withdrawn': 'Esto ya no requiere tu atención.',
  'notification.push.test.title': 'Las notificaciones funcionan',
  'notification.push.test.body': 'Orvane te avisa aquí cuando un agente te necesita.',
  'notification.approval.status': 'Necesita tu aprobación',
  'notification.approvalDestructive.status': 'Necesita tu aprobación para un cambio destructivo',
  'notification.plan.unnamed': 'Hay un plan listo para revisar',
}
