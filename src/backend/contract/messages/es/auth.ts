import type { TranslationOf } from '../catalog.ts'
import type { auth as english } from '../en/auth.ts'

export const auth: TranslationOf<typeof english> = {
  'auth.aiCredits.title': 'Créditos de IA',
  'auth.error.accountMismatch': 'Inicia sesión con la cuenta con la que se vinculó este dispositivo.',
  'auth.error.codeExpired': 'Este código ya no es válido. Abre la página de nuevo para obtener otro.',
  'auth.error.exchangeFailed': 'Orvane no pudo iniciar tu sesión con este código. Vuelve a intentarlo.',
  'auth.error.noPendingSignIn': 'Ningún inicio de sesión espera este código. Cancela y vuelve a iniciar sesión.',
  'auth.gate.error.buildMismatchDetail': 'El servidor usa Orvane {server}, y esto es Orvane {app}.',
  'auth.gate.error.detail': 'Comprueba tu conexión y vuelve a intentarlo.',
  'auth.gate.error.differentVersionReplaceSubtitle':
    'Actualiza Orvane aquí. Si no funciona, puedes poner esta versión en el servidor.',
  'auth.gate.error.differentVersionSubtitle': 'Actualiza Orvane aquí para continuar.',
  'auth.gate.error.differentVersionTitle': 'Esta ventana y su servidor tienen versiones distintas',
  'auth.gate.error.rejectedDetail':
    'Vuelve a iniciar sesión para continuar. Mientras tanto, tus agentes siguen trabajando.',
  'auth.gate.error.rejectedTitle': 'Tu inicio de sesión ya no es válido',
  'auth.gate.error.replaceServer': 'Poner esta versión en el servidor',
  'auth.gate.error.retry': 'Reintentar',
  'auth.gate.error.serverNewerReplaceSubtitle':
    'Aquí no hay ninguna versión más nueva, así que puedes poner esta en el servidor.',
  'auth.gate.error.serverNewerSubtitle': 'Actualiza Orvane aquí para continuar.',
  'auth.gate.error.serverNewerTitle': 'El servidor es más nuevo que esta ventana',
  'auth.gate.error.title': 'Orvane no pudo comprobar tu inicio de sesión',
  'auth.gate.loading': 'Iniciando Orvane',
  'auth.menu.refreshAccountDone': 'Tu cuenta está al día',
  'auth.menu.refreshAccountFailed': 'No se pudo actualizar tu cuenta',
  'auth.signIn.code': 'Código, si la página muestra uno',
  'auth.signIn.detail': 'Inicia sesión para que los agentes trabajen en tus repositorios.',
  'auth.signIn.failed': 'No se pudo iniciar sesión',
  'auth.signIn.login': 'Iniciar sesión',
  'auth.signIn.openAgain': 'Abrir la página de nuevo',
  'auth.signIn.register': 'Crear una cuenta',
  'auth.signIn.signOut': 'Cerrar sesión',
  'auth.signIn.signOutFailed': 'No se pudo cerrar la sesión',
  'auth.signIn.submitCode': 'Continuar',
  'auth.signIn.title': 'Te damos la bienvenida a Orvane',
  'auth.signIn.tour': 'Ver el recorrido',
  'auth.signIn.tourDetail': 'Descubre lo que hace Orvane',
  'onboarding.welcome.handOff.detail': 'Orvane se abrirá cuando inicies sesión allí.',
  'onboarding.welcome.handOff.title': 'Continúa en tu navegador',
}
