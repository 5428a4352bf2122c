import type { TranslationOf } from '../catalog.ts'
import type { browserPane as english } from '../en/browser-pane.ts'

export const browserPane: TranslationOf<typeof english> = {
  'browser.address.label': 'Dirección',
  'browser.address.placeholder': 'Dirección, como localhost:3000',
  'browser.address.refused': 'Solo se pueden abrir páginas con una dirección http o https.',
  'browser.agent.viewport': 'El agente la ve a {width} × {height}',
  'browser.agent.working': 'El agente está trabajando aquí',
  'browser.comment.discardBody': 'No se ha enviado al agente.',
  'browser.comment.failed': 'No se pudo enviar el comentario',
  'browser.comment.label': '¿Qué debería ser distinto aquí?',
  'browser.comment.notPicked': 'No se pudo elegir nada ahí',
  'browser.comment.picking': 'Haz clic en lo que quieres comentar',
  'browser.comment.send': 'Enviar al agente',
  'browser.comment.title': 'Comentar un elemento',
  'browser.crashed.text': 'Esta página ha fallado.',
  'browser.dialog.downloadText': '«{name}» no se puede guardar aquí. Abre la página en tu propio navegador para eso.',
  'browser.dialog.leave': 'Salir',
  'browser.dialog.leaveText': '¿Salir de esta página? Se pierde lo que se escribió en ella sin guardarlo.',
  'browser.dialog.loginText':
    'Esta página pide un nombre y una contraseña. Escríbelos en su dirección: https://nombre:contraseña@example.com',
  'browser.dialog.ok': 'Aceptar',
  'browser.dialog.stay': 'Quedarse',
  'browser.dialog.title': 'La página pregunta',
  'browser.empty.text':
    'Abre una página, por ejemplo de una aplicación en desarrollo. El agente de esta sesión también puede leerla y hacer clic en ella. Si inicias sesión aquí en una página, vale para todos los agentes.',
  'browser.list.label': 'Opciones',
  'browser.lost.text': 'Esta página se ha perdido, porque su navegador ha terminado o no se pudo iniciar.',
  'browser.nav.forward': 'Adelante',
  'browser.nav.reload': 'Volver a cargar',
  'browser.nav.stop': 'Dejar de cargar',
  'browser.pane.hide': 'Ocultar el navegador',
  'browser.pane.title': 'Navegador',
  'browser.tab.new': 'Nueva pestaña',
  'browser.viewport.reset': 'Mostrar la página al tamaño de este panel',
}
