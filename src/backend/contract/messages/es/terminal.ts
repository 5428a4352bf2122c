/*
 * Supplies the Spanish texts of a terminal view through its life: opening, reconnecting, lost
 * input, on-screen keys, uploads, links, and failures to start, stop or close. Blank lines
 * separate these groups and have no effect on the object.
 */
import type { TranslationOf } from '../catalog.ts'
import type { terminal as english } from '../en/terminal.ts'

/**
 * The inputDropped entries differ in what the user can rely on. With notSent the last input never
 * arrived; with deliveryUnknown some of it may have, so the text asks for a check before typing
 * again, which could otherwise enter it twice. The stale text says the input was discarded because
 * the terminal had changed, and backpressure that the part beyond the limit was. In openWith,
 * {mod} is joined to «+clic», so a value of «Ctrl» reads «Ctrl+clic para abrir».
 */
export const terminal: TranslationOf<typeof english> = {
  'terminal.label': 'Terminal',
  'terminal.loading': 'Abriendo el terminal…',
  'terminal.reconnecting': 'Reconectando. El programa sigue mientras tanto.',
  'terminal.inputUnsure': 'Esperando a que el terminal reciba lo que escribiste…',
  'terminal.attachFailed.title': 'No se puede mostrar el terminal',
  'terminal.attachFailed.retry': 'Reintentar',
  'terminal.passive.title': 'Ajustado a otra ventana',
  'terminal.passive.take': 'Usarlo aquí',
  'terminal.truncated': 'La salida más antigua ya no se conserva, por eso falta el principio.',

  'terminal.inputDropped.notSent': 'Lo último que escribiste no llegó al terminal.',
  'terminal.inputDropped.deliveryUnknown':
    'La conexión se cortó mientras escribías. Comprueba qué ha llegado antes de volver a escribirlo.',
  'terminal.inputDropped.stale':
    'El terminal cambió mientras no se podía alcanzar. Lo que escribiste entretanto se descartó.',
  'terminal.inputDropped.backpressure': 'El terminal no admite tanto texto de una vez. El resto se descartó.',

  'terminal.keys.region': 'Teclas para el terminal',
  'terminal.keys.show': 'Mostrar más teclas',
  'terminal.keys.hide': 'Ocultar estas teclas',
  'terminal.keys.escape': 'Escape',
  'terminal.keys.tab': 'Tabulador',
  'terminal.keys.control': 'Ctrl',
  'terminal.keys.left': 'Flecha izquierda',
  'terminal.keys.right': 'Flecha derecha',
  'terminal.keys.up': 'Flecha arriba',
  'terminal.keys.down': 'Flecha abajo',

  'terminal.upload.file': 'Subiendo {name}…',
  'terminal.upload.files': { one: 'Subiendo {count} archivo…', other: 'Subiendo {count} archivos…' },

  'terminal.link.open': 'Haz clic para abrir',
  'terminal.link.openWith': '{mod}+clic para abrir',
  'terminal.plainClickTip.title': '¿Abrir enlaces con un simple clic?',
  'terminal.plainClickTip.message':
    'Mantienes pulsada {mod} para seguir enlaces en los terminales. También puede bastar un simple clic.',
  'terminal.plainClickTip.turnOn': 'Activar',
  'terminal.plainClickTip.showSetting': 'Mostrar el ajuste',

  'terminal.closeFailed': 'El terminal no se cerró',
  'terminal.stopFailed': 'El comando no se detuvo',
  'terminal.startFailed.title': 'El terminal no se inició',
  'terminal.startFailed.commandTitle': 'El comando no se inició',
  'terminal.startFailed.diskFull': 'El disco está lleno. Libera espacio y vuelve a intentarlo.',
  'terminal.startFailed.blocked':
    'El sistema impidió que se ejecutara un programa de Orvane. Permítelo en tu software de seguridad y reinténtalo.',
  'terminal.startFailed.notExecutable':
    'Un programa de Orvane no puede ejecutarse donde está. Puede que su carpeta o su disco lo prohíban.',
  'terminal.startFailed.retry': 'Reintentar',
}
