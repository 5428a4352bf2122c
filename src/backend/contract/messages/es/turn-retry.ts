/*
 * Words the retrying of a cut-off turn in Spanish, in two groups of keys: `session.turnRetry` has
 * titles, causes and attempt counts, and `chat.turnRetryOutage` tells the course of an outage in
 * whole sentences. Some texts are written to be put into others, such as a cause into `{reason}`
 * or a number of minutes into `{duration}`. `formatMessage` doesn't scan inserted values again, so
 * such an inner text must have its own names filled before it goes into the outer one. Otherwise a
 * `{name}` inside a reason would be shown with its braces.
 */
import type { TranslationOf } from '../catalog.ts'
import type { turnRetry as english } from '../en/turn-retry.ts'

/**
 * The `cause` texts are noun phrases that read on after "por": "El turno se ha interrumpido por un
 * error del servidor." The `reason` texts are clauses with a subject and a verb, which can open a
 * sentence as in `exhaustedBody`. Swapping the two kinds breaks the grammar. A name without a
 * value stays visible in braces, so there are variants for what may be unknown: the `Open` texts
 * leave out `{max}`, and the `untimed` ones leave out `{time}`. Plural pairs repeat the whole
 * sentence because the verb changes too: 1 gives "Ha fallado 1 intento", while 3 gives "Han
 * fallado 3 intentos".
 */
export const turnRetry: TranslationOf<typeof english> = {
  'session.turnRetry.attempt': 'Intento {attempt} de {max}',
  'session.turnRetry.cause.other': 'un error',
  'session.turnRetry.cause.overloaded': 'una sobrecarga del modelo',
  'session.turnRetry.cause.quotaExhausted': 'una cuota agotada',
  'session.turnRetry.cause.rateLimited': 'un límite de frecuencia',
  'session.turnRetry.cause.serverError': 'un error del servidor',
  'session.turnRetry.cutOffBody': 'El turno se ha interrumpido por {reason}.',
  'session.turnRetry.exhaustedBody': '{reason}. El último intento terminó a las {time}.',
  'session.turnRetry.exhaustedTitle': {
    one: 'Detenido tras {count} intento',
    other: 'Detenido tras {count} intentos',
  },
  'session.turnRetry.offTitle': 'El turno se ha interrumpido',
  'session.turnRetry.reason.other': '{name} ha tenido un error',
  'session.turnRetry.reason.overloaded': '{name} está sobrecargado',
  'session.turnRetry.reason.quotaExhausted': '{name} se ha quedado sin cuota',
  'session.turnRetry.reason.rateLimited': '{name} ha alcanzado un límite de frecuencia',
  'session.turnRetry.reason.serverError': '{name} ha tenido un error del servidor',
  'session.turnRetry.restartTitle': 'Orvane se ha reiniciado antes del siguiente intento',
  'session.turnRetry.sendingTitle': 'Intentándolo de nuevo',
  'session.turnRetry.stoppedTitle': 'Se han detenido los reintentos',
  'session.turnRetry.waitingTitle': 'Nuevo intento a las {time}',

  'chat.turnRetryOutage.event.asked': 'Se ha enviado el intento {attempt} de {max}.',
  'chat.turnRetryOutage.event.askedManual': 'Has enviado el intento {attempt} de {max}.',
  'chat.turnRetryOutage.event.askedOpen': 'Se ha enviado el intento {attempt}.',
  'chat.turnRetryOutage.event.askedOpenManual': 'Has enviado el intento {attempt}.',
  'chat.turnRetryOutage.event.cutOff': 'El turno se ha interrumpido: {error}',
  'chat.turnRetryOutage.event.end.exhausted': 'No quedaban más intentos.',
  'chat.turnRetryOutage.event.end.message': 'Un mensaje nuevo ha ocupado su lugar.',
  'chat.turnRetryOutage.event.end.restart': 'Orvane se ha reiniciado.',
  'chat.turnRetryOutage.event.end.stopped': 'Se han detenido los reintentos.',
  'chat.turnRetryOutage.event.failed': 'El intento {attempt} ha fallado: {error}',
  'chat.turnRetryOutage.event.wentThrough': 'El intento {attempt} ha funcionado.',
  'chat.turnRetryOutage.exhausted.general': {
    one: 'El modelo no estaba disponible. Ha fallado {count} intento, el último a las {time}.',
    other: 'El modelo no estaba disponible. Han fallado {count} intentos, el último a las {time}.',
  },
  'chat.turnRetryOutage.exhausted.server': {
    one: 'El servidor del modelo tenía errores. Ha fallado {count} intento, el último a las {time}.',
    other: 'El servidor del modelo tenía errores. Han fallado {count} intentos, el último a las {time}.',
  },
  'chat.turnRetryOutage.firstWait.general': 'El modelo no está disponible desde las {time}. El turno se repetirá.',
  'chat.turnRetryOutage.firstWait.server':
    'El servidor del modelo tiene errores desde las {time}. El turno se repetirá.',
  'chat.turnRetryOutage.message': 'El turno se ha interrumpido. Un mensaje nuevo ha ocupado su lugar.',
  'chat.turnRetryOutage.minutes': { one: '{count} minuto', other: '{count} minutos' },
  'chat.turnRetryOutage.recovered.general':
    'El modelo no ha estado disponible durante {duration}. El intento {attempt} ha funcionado.',
  'chat.turnRetryOutage.recovered.server':
    'El servidor del modelo ha tenido errores durante {duration}. El intento {attempt} ha funcionado.',
  'chat.turnRetryOutage.restart': 'El turno se ha interrumpido y Orvane se ha reiniciado antes de repetirlo.',
  'chat.turnRetryOutage.sent.general':
    'El modelo no está disponible desde las {time}. El intento {attempt} de {max} se ha enviado a las {sentAt}.',
  'chat.turnRetryOutage.sent.server':
    'El servidor del modelo tiene errores desde las {time}. El intento {attempt} de {max} se ha enviado a las {sentAt}.',
  'chat.turnRetryOutage.sentOpen.general':
    'El modelo no está disponible desde las {time}. El intento {attempt} se ha enviado a las {sentAt}.',
  'chat.turnRetryOutage.sentOpen.server':
    'El servidor del modelo tiene errores desde las {time}. El intento {attempt} se ha enviado a las {sentAt}.',
  'chat.turnRetryOutage.stopped': {
    one: 'Los reintentos se han detenido a las {time}, tras {count} intento.',
    other: 'Los reintentos se han detenido a las {time}, tras {count} intentos.',
  },
  'chat.turnRetryOutage.stoppedAt': 'Los reintentos se han detenido a las {time}.',
  'chat.turnRetryOutage.untimed.general': 'El modelo no está disponible. El turno se repetirá.',
  'chat.turnRetryOutage.untimed.recovered': 'El turno se ha interrumpido. El intento {attempt} ha funcionado.',
  'chat.turnRetryOutage.untimed.server': 'El servidor del modelo tiene errores. El turno se repetirá.',
  'chat.turnRetryOutage.untimed.stopped': 'El turno se ha interrumpido y se han detenido los reintentos.',
  'chat.turnRetryOutage.waiting.general': {
    one: 'El modelo no está disponible desde las {time}. Ha fallado {count} intento y el turno se repetirá.',
    other: 'El modelo no está disponible desde las {time}. Han fallado {count} intentos y el turno se repetirá.',
  },
  'chat.turnRetryOutage.waiting.server': {
    one: 'El servidor del modelo tiene errores desde las {time}. Ha fallado {count} intento y el turno se repetirá.',
    other:
      'El servidor del modelo tiene errores desde las {time}. Han fallado {count} intentos y el turno se repetirá.',
  },
}
