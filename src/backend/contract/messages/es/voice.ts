/*
 * Gives dictation its Spanish texts: the controls, the states while a speech model is sought,
 * downloaded or prepared, and the reasons why recording can't start or has stopped. Several
 * failure texts also tell the person what to do next, so they have to match the cause they are
 * shown for.
 */
import type { TranslationOf } from '../catalog.ts'
import type { voice as english } from '../en/voice.ts'

/**
 * Two keys are easily confused: `missingModel` says that dictation needs a model, while
 * `modelMissing` says that the model is gone and asks to install it again. Only
 * `otherMicrophoneBody` takes a value, the `{device}` that isn't connected.
 */
export const voice: TranslationOf<typeof english> = {
  'chat.voice.start': 'Dictar',
  'chat.voice.stop': 'Detener el dictado',
  'chat.voice.loadingModel': 'Preparando la escucha',
  'chat.voice.setUp': 'Configurar el dictado',
  'chat.voice.downloading': 'Se está descargando el modelo de voz',
  'chat.voice.checking': 'Buscando un modelo de voz',
  'chat.voice.missingModel': 'El dictado necesita un modelo de voz',
  'chat.voice.insecureContext': 'El dictado necesita una conexión segura (HTTPS)',
  'chat.voice.unsupported': 'Este navegador no puede grabar sonido',
  'chat.voice.error': 'El dictado se ha detenido',
  'chat.voice.permissionDeniedTitle': 'Orvane no puede usar el micrófono',
  'chat.voice.permissionDeniedBody': 'Permítelo en los ajustes del sistema y vuelve a dictar.',
  'chat.voice.openMicSettings': 'Ajustes del micrófono',
  'chat.voice.openVoiceSettings': 'Ajustes de voz',
  'chat.voice.noMicrophone': 'No se ha encontrado ningún micrófono. Conecta uno o elige otro.',
  'chat.voice.microphoneLost': 'El micrófono se ha desconectado. Lo que dijiste antes sigue en el mensaje.',
  'chat.voice.modelMissing': 'El modelo de voz ya no está. Vuelve a instalarlo.',
  'chat.voice.modelFailed': 'No se ha podido iniciar el modelo de voz. Vuelve a instalarlo o elige otro.',
  'chat.voice.engineBusy': 'Otra ventana está dictando. Detén antes ese dictado.',
  'chat.voice.timedOut': 'El modelo de voz no ha respondido a tiempo. Inténtalo de nuevo o elige uno más pequeño.',
  'chat.voice.otherMicrophone': 'Se usa otro micrófono',
  'chat.voice.otherMicrophoneBody': '{device} no está conectado.',
}
