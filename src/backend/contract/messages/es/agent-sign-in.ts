import type { TranslationOf } from '../catalog.ts'
import type { agentSignIn as english } from '../en/agent-sign-in.ts'

export const agentSignIn: TranslationOf<typeof english> = {
  'agentSignIn.account': 'Cuenta: {account}',
  'agentSignIn.callback.hint':
    '¿Tu navegador dice que no puede abrir la página después de iniciar sesión? Pega aquí la dirección de esa página.',
  'agentSignIn.callback.label': 'Dirección de la página',
  'agentSignIn.callback.rejected':
    'Esta no es la dirección que espera {name}. Copia la dirección completa de la página.',
  'agentSignIn.callback.send': 'Enviar dirección',
  'agentSignIn.callback.unreachable': '{name} ya no espera esta dirección. Vuelve a iniciar sesión desde el principio.',
  'agentSignIn.checking': 'Comprobando el inicio de sesión…',
  'agentSignIn.choose': '¿Cómo quieres iniciar sesión?',
  'agentSignIn.code.copied': 'Código copiado',
  'agentSignIn.code.copy': 'Copiar código',
  'agentSignIn.code.enter': 'Escribe este código en la página',
  'agentSignIn.code.label': 'Código de la página',
  'agentSignIn.code.send': 'Continuar',
  'agentSignIn.desktop.cooldown': 'Lo has rechazado varias veces. Podrás volver a intentarlo en unos minutos.',
  'agentSignIn.desktop.copy': 'Usar mi sesión',
  'agentSignIn.desktop.declined': 'Tu sesión no se compartió.',
  'agentSignIn.desktop.description': 'Copia la sesión de {name} del ordenador que tienes delante',
  'agentSignIn.desktop.explanation':
    'La sesión de {name} del ordenador que tienes delante se copia al equipo que muestra esta ventana. Tu ordenador te pregunta antes.',
  'agentSignIn.desktop.name': 'Sesión de tu ordenador',
  'agentSignIn.desktop.newer': 'El equipo tiene una sesión de {name} más reciente de lo que esperaba tu ordenador.',
  'agentSignIn.desktop.noLogin': '{name} no tiene sesión iniciada en tu ordenador.',
  'agentSignIn.desktop.replace': 'Reemplazarla',
  'agentSignIn.desktop.waiting': 'Esperando tu respuesta…',
  'agentSignIn.failed': 'No se pudo iniciar sesión en {name}',
  'agentSignIn.form.link': 'Dónde encontrarlo',
  'agentSignIn.form.stored': 'Guardado. Déjalo vacío para conservarlo.',
  'agentSignIn.form.unreadable': 'No se pudo leer lo que escribiste antes. Escríbelo de nuevo.',
  'agentSignIn.none.body': 'Ejecuta {name} en un terminal e inicia sesión allí. Después, vuelve a comprobarlo.',
  'agentSignIn.none.check': 'Comprobar de nuevo',
  'agentSignIn.none.still': '{name} sigue sin sesión iniciada.',
  'agentSignIn.openPage': 'Abrir la página de inicio de sesión',
  'agentSignIn.ownerOnly':
    'La sesión de los agentes se inicia en el ordenador que ejecuta Orvane. Abre Orvane allí para iniciar sesión en {name}.',
  'agentSignIn.submit': 'Iniciar sesión',
  'agentSignIn.terminal': 'Programa de inicio de sesión',
  'agentSignIn.terminalHint': 'Sigue los pasos en el terminal. Este diálogo se cierra cuando hayas iniciado sesión.',
  'agentSignIn.title': 'Iniciar sesión en {name}',
  'agentSignIn.waiting': 'Esperando el inicio de sesión en {name}…',
  'agentSignIn.waitingHint': 'Termínalo en tu navegador y vuelve aquí.',
  'settings.agents.authLoading': 'Cargando los datos de inicio de sesión…',
  'settings.agents.authMethodBack': 'Atrás',
  'settings.agents.authMethodsFailed': 'No se pudieron cargar las formas de iniciar sesión en {name}',
  'settings.agents.remoteCodeAuthCleanupFailed':
    'No se pudo cerrar el programa de inicio de sesión de {name}. Reinicia Orvane e inténtalo de nuevo.',
  'settings.agents.remoteCodeAuthExited':
    'El programa de inicio de sesión de {name} terminó antes de que iniciaras sesión.',
  'settings.agents.remoteCodeAuthExitedCode':
    'El programa de inicio de sesión de {name} terminó con el código {code} antes de que iniciaras sesión.',
  'settings.agents.remoteCodeAuthInvalidCode':
    'Este código no es válido. Copia el código completo e inténtalo de nuevo.',
  'settings.agents.remoteCodeAuthPasteFailed':
    'No se pudo entregar el código al programa de inicio de sesión. Pégalo de nuevo.',
  'settings.agents.remoteCodeAuthSignedIn': 'Has iniciado sesión en {name}',
  'settings.agents.remoteCodeAuthSignedOut': '{name} sigue sin sesión iniciada. Inténtalo de nuevo.',
  'settings.agents.remoteCodeAuthTimeout': 'El inicio de sesión tardó demasiado. Empieza de nuevo.',
  'settings.agents.signInLinkLabel': 'Enlace de inicio de sesión',
}
