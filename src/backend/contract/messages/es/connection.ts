/*
 * Tells the user in Spanish why the page has lost touch with Orvane and what to do about it. Apart
 * from the two lost-connection sentences and the reload label, each state has a title and a detail
 * meant to be read together.
 */
import type { TranslationOf } from '../catalog.ts'
import type { connection as english } from '../en/connection.ts'

/**
 * Some details lean on their title for the subject: in the stale pair, "Espera a algo que no has
 * guardado" speaks of the page named in the title, so changing one means rereading the other. The
 * two lost-connection texts differ just in naming {host} instead of Orvane, so keep their wording
 * in step.
 */
export const connection: TranslationOf<typeof english> = {
  'connection.lost':
    'Se ha perdido la conexión con Orvane. Orvane vuelve a conectarse por sí solo; hasta entonces, lo que ves puede no estar al día.',
  'connection.lostHost':
    'Se ha perdido la conexión con {host}. Orvane vuelve a conectarse por sí solo; hasta entonces, lo que ves puede no estar al día.',
  'connection.reload': 'Volver a cargar',
  'connection.refused.title': 'Esta dirección ya se ha usado',
  'connection.refused.detail':
    'Solo sirve una vez, para un navegador. Inicia Orvane de nuevo y abre la nueva dirección que muestra.',
  'connection.revoked.title': 'Este navegador no ha iniciado sesión',
  'connection.revoked.detail': 'Abre la dirección que Orvane muestra al iniciarse.',
  'connection.stale.title': 'Orvane se ha reiniciado y esta página tiene que volver a cargarse',
  'connection.stale.detail':
    'Espera a algo que no has guardado, como un comentario a medio escribir o un archivo editado.',
  'connection.stopped.title': 'Orvane se ha detenido en ese equipo',
  'connection.stopped.detail': 'Esta página vuelve por sí sola en cuanto Orvane funcione de nuevo.',
  'connection.unpaired.title': 'Este dispositivo ya no está emparejado',
  'connection.unpaired.detail': 'Vuelve a cargar esta página para emparejarlo.',
}
