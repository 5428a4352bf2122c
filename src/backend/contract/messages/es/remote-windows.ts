/*
 * Covers connecting to other computers over SSH in Spanish: why a connection failed, what the
 * computer asks while connecting, and how server actions and removal turned out. Prompt texts come
 * as a title and a field label for each kind of question: password, passphrase, one-time code,
 * PIN, or anything else. A prompt that can no longer be answered leads to a message that tells the
 * user to connect again.
 */
import type { TranslationOf } from '../catalog.ts'
import type { remoteWindows as english } from '../en/remote-windows.ts'

/**
 * passphraseBody names the key file and passphraseBodyNoKey replaces it when no path is known.
 * secondsLeft is a plural pair: 1 gives 'El equipo espera 1 segundo más.', 20 gives 'El equipo
 * espera 20 segundos más.' After a removal, removedPartly is the title for an incomplete cleanup,
 * and keyLeft and serverLeft name what stayed on the other computer.
 */
export const remoteWindows: TranslationOf<typeof english> = {
  'remote.hostWindow.setOwnDisplayFailed': 'No se pudo cambiar el aspecto de este equipo',
  'remote.host.saveFailed': 'No se pudo guardar el equipo',

  'remote.connect.failed': 'No se pudo conectar con {name}',
  'remote.connect.refused':
    'No aceptó ninguna de tus claves ni contraseña. Comprueba el usuario y la clave en los ajustes de este equipo.',
  'remote.connect.unreachable':
    'No responde. Comprueba que está encendido y que su dirección y su puerto son correctos.',
  'remote.connect.wslMissing': 'La distribución de WSL {distro} ya no existe en este equipo.',

  'remote.sshPrompt.authNeeded': '{name} pide una contraseña u otra respuesta. Conéctate de nuevo para darla.',
  'remote.sshPrompt.otpUnsupported':
    '{name} pide un código de un solo uso con cada orden. Configura una clave y conéctate de nuevo.',
  'remote.sshPrompt.passwordExpired':
    '{name} exige una contraseña nueva. Inicia sesión una vez en un terminal, ponla y conéctate de nuevo.',
  'remote.sshPrompt.thisMachine': 'Este equipo',
  'remote.sshPrompt.timedOut': 'La pregunta del equipo no se respondió a tiempo. Conéctate de nuevo para responderla.',

  'remote.sshPrompt.account': 'Para la cuenta {account}.',
  'remote.sshPrompt.connecting': 'Para conectar con {name}.',
  'remote.sshPrompt.lineBreak': 'Una respuesta es una sola línea.',
  'remote.sshPrompt.otherLabel': 'Respuesta',
  'remote.sshPrompt.otherTitle': '{name} hace una pregunta',
  'remote.sshPrompt.otpLabel': 'Código',
  'remote.sshPrompt.otpTitle': 'Código de un solo uso',
  'remote.sshPrompt.passphraseBody': 'Abre la clave {keyPath} de este equipo.',
  'remote.sshPrompt.passphraseBodyNoKey': 'Abre una clave de este equipo.',
  'remote.sshPrompt.passphraseLabel': 'Frase de contraseña',
  'remote.sshPrompt.passphraseTitle': 'Frase de contraseña de tu clave',
  'remote.sshPrompt.passwordLabel': 'Contraseña',
  'remote.sshPrompt.passwordTitle': 'Contraseña de {name}',
  'remote.sshPrompt.pinLabel': 'PIN',
  'remote.sshPrompt.pinTitle': 'PIN de tu llave de seguridad',
  'remote.sshPrompt.remember': 'Recordarla hasta que Orvane se cierre',
  'remote.sshPrompt.secondsLeft': {
    one: 'El equipo espera {count} segundo más.',
    other: 'El equipo espera {count} segundos más.',
  },
  'remote.sshPrompt.skipKey': 'Seguir sin esta clave',
  'remote.sshPrompt.submit': 'Continuar',
  'remote.sshPrompt.tooLong': 'Es demasiado larga para una respuesta.',

  'remote.server.restartFailed': 'No se pudo reiniciar el servidor de {host}',
  'remote.server.stopFailed': 'No se pudo detener el servidor de {host}',
  'remote.server.updateFailed': 'No se pudo actualizar el servidor de {host}',

  'remote.cleanup.keyLeft': 'Tu clave sigue en su lista de claves autorizadas.',
  'remote.cleanup.removed': 'Se quitó {name}',
  'remote.cleanup.removedPartly': 'Se quitó {name}, pero no todo lo que había en él',
  'remote.cleanup.serverLeft': 'El servidor sigue instalado allí.',
}
