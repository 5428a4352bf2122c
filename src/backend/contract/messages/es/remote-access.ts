/*
 * Gathers the Spanish text for reaching the app from a phone or another browser. It covers
 * switching access on, pairing a device, following the connection, listing and signing out
 * browsers, and turning access off again. The phone.* messages are for the paired device itself,
 * where the user can install the app and turn on notifications. Keys come from several prefixes,
 * among them remoteAccess, settings and phone, so a search by one prefix misses part of the
 * feature.
 */
import type { TranslationOf } from '../catalog.ts'
import type { remoteAccess as english } from '../en/remote-access.ts'

/**
 * Signing out has two explanations: removeThis warns that it is the browser in use, removeOther
 * that the other one is out at once. The waiting status promises a retry about every minute, so it
 * depends on the retry interval. Notifications have separate texts for being blocked by the
 * browser, which a retry can't solve, and for a failed change. iosBody exists because iOS delivers
 * web push only to pages added to the home screen, and it quotes the name of that menu entry.
 */
export const remoteAccess: TranslationOf<typeof english> = {
  'remoteAccess.changeFailed': 'No se pudo cambiar el acceso remoto',
  'remoteAccess.devices': 'Navegadores con sesión iniciada',
  'remoteAccess.device.connected': 'Conectado ahora',
  'remoteAccess.device.lastSeen': 'Última vez {time}',
  'remoteAccess.device.listFailed': 'No se pudieron leer los navegadores. Vuelve a cargar la página.',
  'remoteAccess.device.name': '{browser} en {system}',
  'remoteAccess.device.none': 'Ningún navegador ha iniciado sesión. Aquí aparece el que abra la dirección de Orvane.',
  'remoteAccess.device.remove': 'Cerrar sesión',
  'remoteAccess.device.removeFailed': 'No se pudo cerrar la sesión del navegador',
  'remoteAccess.device.removeNamed': 'Cerrar sesión de {name}',
  'remoteAccess.device.removeOther': 'Queda fuera al instante y necesita una dirección nueva para volver.',
  'remoteAccess.device.removeThis': 'Es el navegador que estás usando. Necesita una dirección nueva para volver.',
  'remoteAccess.device.removeTitle': '¿Cerrar la sesión de {name}?',
  'remoteAccess.device.this': 'Este navegador',
  'remoteAccess.device.unnamed': 'Navegador desconocido',
  'remoteAccess.feature.answer': 'Responde a sus preguntas y aprueba lo que pueden hacer',
  'remoteAccess.feature.follow': 'Sigue a tus agentes desde un teléfono u otro navegador',
  'remoteAccess.feature.notices': 'Recibe avisos cuando un agente te necesite',
  'remoteAccess.feature.private': 'Ningún puerto de este equipo se abre a internet',
  'remoteAccess.notices.switch': 'Avisar en este navegador',
  'remoteAccess.notices.title': 'Notificaciones en este dispositivo',
  'remoteAccess.pair.code': 'Código que empareja un teléfono',
  'remoteAccess.pair.help': 'Escanea el código con su cámara o abre esta dirección en otro navegador.',
  'remoteAccess.pair.title': 'Emparejar un teléfono',
  'remoteAccess.retry': 'Reintentar ahora',
  'remoteAccess.status.active': 'Los dispositivos emparejados llegan a este Orvane.',
  'remoteAccess.status.connecting': 'Conectando…',
  'remoteAccess.status.reconnecting': 'Se perdió la conexión. Reintentando…',
  'remoteAccess.status.waiting': 'Aún no hay conexión. Orvane lo intenta cada minuto más o menos.',
  'remoteAccess.switch': 'Dejar entrar a dispositivos emparejados',
  'remoteAccess.switchHelp': 'Llega a este Orvane desde un teléfono mientras tu equipo esté encendido.',
  'settings.remote.tunnel.manageSessions': 'Gestionar sesiones',
  'settings.remote.tunnel.sessionLimit':
    'Tienes el acceso remoto activado en todos los equipos que puedes. Termina uno de ellos primero.',
  'settings.remote.tunnel.turnOffBody':
    'Se cierra la sesión de los dispositivos emparejados, y habrá que emparejarlos de nuevo.',
  'settings.remote.tunnel.turnOffTitle': '¿Desactivar el acceso remoto?',
  'settings.remote.tunnel.unableToConnect': 'Los dispositivos emparejados no pueden entrar',
  'remote.popover.turnOffRemoteAccess': 'Desactivar el acceso remoto',

  'phone.cards.install.body': 'Se abre como cualquier otra aplicación, sin el navegador alrededor.',
  'phone.cards.install.title': 'Orvane como aplicación',
  'phone.cards.notifications.title': 'Notificaciones',
  'phone.cards.on.body': 'A partir de ahora, este dispositivo recibe avisos de tus agentes.',
  'phone.cards.on.bodyInstall':
    'A partir de ahora, este dispositivo recibe avisos de tus agentes. Instala Orvane para abrirlo como cualquier otra aplicación.',
  'phone.cards.on.title': 'Las notificaciones están activadas',
  'phone.cards.turnOn': 'Activar',
  'phone.drawer.installApp': 'Instalar aplicación',
  'phone.cards.notifications.blocked':
    'El navegador bloquea las notificaciones de esta página. Permítelas en sus ajustes y vuelve a cargarla.',
  'phone.cards.notifications.body': 'Entérate de cuándo te necesitan tus agentes, también con esta página cerrada.',
  'phone.cards.notifications.failed':
    'No se pudieron cambiar las notificaciones. Comprueba la conexión e inténtalo de nuevo.',
  'phone.cards.notifications.iosBody':
    'Para recibir notificaciones aquí, añade Orvane a la pantalla de inicio: abre el menú de compartir y elige «Añadir a pantalla de inicio».',
  'settings.notifications.phone.test': 'Enviar una prueba',
  'settings.notifications.phone.testFailed':
    'No se pudo enviar la prueba. Desactiva y activa las notificaciones e inténtalo de nuevo.',
  'settings.notifications.phone.testNoSubscription':
    'Este navegador aún no está preparado para recibir notificaciones.',
  'settings.notifications.phone.testSent': 'Enviada. Debería aparecer en un momento.',
}
