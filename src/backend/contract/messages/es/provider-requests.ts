/*
 * Explains in Spanish why a request to a provider failed: no session, bad or insufficient
 * credentials, a server that does not answer, a timeout, or a missing app. Where the user can act,
 * the text says how. The last three messages cover stored credentials that could not be read and
 * were set aside.
 */
import type { TranslationOf } from '../catalog.ts'
import type { providerRequests as english } from '../en/provider-requests.ts'

/**
 * Strings that quote {provider} in single quotes are delimited by double quotes, which avoids
 * escaping. serviceFailed and commitLinksAppMissing contain Markdown links, so the brackets and
 * the ({url}) part must survive any rewording. serverFailed is the version without a status page
 * to link to.
 */
export const providerRequests: TranslationOf<typeof english> = {
  'providerRequest.noSession': "No se pudo obtener la sesión de autenticación necesaria para '{provider}'",
  'providerRequest.authenticationRequired': "Esta operación requiere autenticarse en '{provider}'",
  'providerRequest.credentialsInvalid': "Tus credenciales de '{provider}' no son válidas o han caducado",
  'providerRequest.credentialsLackAccess': "Tus credenciales de '{provider}' no tienen el acceso necesario",
  'providerRequest.serverFailed': '{name} no ha respondido y puede que tenga problemas.',
  'providerRequest.serviceFailed':
    '{name} no ha respondido y puede que tenga problemas. Visita la [página de estado de {service}]({url}) para saber más.',
  'providerRequest.timedOut': 'Se agotó el tiempo de la petición a {name}',
  'providerRequest.collectionNotFound':
    "Se han rechazado tus credenciales de '{provider}': el token no es válido o ha caducado, o está limitado a una colección que no se ha encontrado. Usa un token para todas las organizaciones accesibles o abre un repositorio de la colección del token.",
  'providerRequest.commitLinksAppMissing':
    "Bitbucket necesita su aplicación de enlaces de commits para encontrar las pull requests de los commits de '{owner}'. Abre [un commit]({url}) y elige 'Pull requests' para instalarla.",
  'settings.providers.native.credentialsRecoveredMessage':
    'No se pudieron leer las credenciales guardadas y se han apartado. Vuelve a conectar tus proveedores.',
  'settings.providers.native.credentialsRecoveredOpen': 'Abrir integraciones',
  'settings.providers.native.credentialsRecoveredTitle': 'Se restablecieron las credenciales de los proveedores',
}
