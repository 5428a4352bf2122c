import type { MessageCatalog } from '../catalog.ts'

/** The notices about a turn that failed for a reason that may pass. */
export const turnRetry = {
  'session.turnRetry.attempt': 'Attempt {attempt} of {max}',
  'session.turnRetry.cause.other': 'an error',
  'session.turnRetry.cause.overloaded': 'an overloaded model',
  'session.turnRetry.cause.quotaExhausted': 'a used-up quota',
  'session.turnRetry.cause.rateLimited': 'a rate limit',
  'session.turnRetry.cause.serverError': 'a server error',
  'session.turnRetry.cutOffBody': 'The turn was cut off by {reason}.',
  'session.turnRetry.exhaustedBody': '{reason}. The last attempt ended at {time}.',
  'session.turnRetry.exhaustedTitle': {
    one: 'Stopped after {count} attempt',
    other: 'Stopped after {count} attempts',
  },
  'session.turnRetry.offTitle': 'The turn was cut off',
  'session.turnRetry.reason.other': '{name} ran into an error',
  'session.turnRetry.reason.overloaded': '{name} is overloaded',
  'session.turnRetry.reason.quotaExhausted': '{name} is out of quota',
  'session.turnRetry.reason.rateLimited': '{name} hit a rate limit',
  'session.turnRetry.reason.serverError': '{name} hit a server error',
  'session.turnRetry.restartTitle': 'Orvane restarted before the next attempt',
  'session.turnRetry.sendingTitle': 'Trying again now',
  'session.turnRetry.stoppedTitle': 'Retrying was stopped',
  'session.turnRetry.waitingTitle': 'Trying again at {time}',

  'chat.turnRetryOutage.event.asked': 'Attempt {attempt} of {max} was sent.',
  'chat.turnRetryOutage.event.askedManual': 'You sent attempt {attempt} of {max}.',
  'chat.turnRetryOutage.event.askedOpen': 'Attempt {attempt} was sent.',
  'chat.turnRetryOutage.event.askedOpenManual': 'You sent attempt {attempt}.',
  'chat.turnRetryOutage.event.cutOff': 'The turn was cut off: {error}',
  'chat.turnRetryOutage.event.end.exhausted': 'No attempt was left.',
  'chat.turnRetryOutage.event.end.message': 'A new message took its place.',
  'chat.turnRetryOutage.event.end.restart': 'Orvane was restarted.',
  'chat.turnRetryOutage.event.end.stopped': 'Retrying was stopped.',
  'chat.turnRetryOutage.event.failed': 'Attempt {attempt} failed: {error}',
  'chat.turnRetryOutage.event.wentThrough': 'Attempt {attempt} went through.',
  'chat.turnRetryOutage.exhausted.general': {
    one: 'The model was unavailable. {count} attempt failed, the last one at {time}.',
    other: 'The model was unavailable. {count} attempts failed, the last one at {time}.',
  },
  'chat.turnRetryOutage.exhausted.server': {
    one: 'The model’s server had errors. {count} attempt failed, the last one at {time}.',
    other: 'The model’s server had errors. {count} attempts failed, the last one at {time}.',
  },
  'chat.turnRetryOutage.firstWait.general':
    'The model has been unavailable since {time}. The turn will be tried again.',
  'chat.turnRetryOutage.firstWait.server':
    'The model’s server has had errors since {time}. The turn will be tried again.',
  'chat.turnRetryOutage.message': 'The turn was cut off. A new message took its place.',
  'chat.turnRetryOutage.minutes': { one: '{count} minute', other: '{count} minutes' },
  'chat.turnRetryOutage.recovered.general': 'The model was unavailable for {duration}. Attempt {attempt} went through.',
  'chat.turnRetryOutage.recovered.server':
    'The model’s server had errors for {duration}. Attempt {attempt} went through.',
  'chat.turnRetryOutage.restart': 'The turn was cut off, and Orvane restarted before it was tried again.',
  'chat.turnRetryOutage.sent.general':
    'The model has been unavailable since {time}. Attempt {attempt} of {max} was sent at {sentAt}.',
  'chat.turnRetryOutage.sent.server':
    'The model’s server has had errors since {time}. Attempt {attempt} of {max} was sent at {sentAt}.',
  'chat.turnRetryOutage.sentOpen.general':
    'The model has been unavailable since {time}. Attempt {attempt} was sent at {sentAt}.',
  'chat.turnRetryOutage.sentOpen.server':
    'The model’s server has had errors since {time}. Attempt {attempt} was sent at {sentAt}.',
  'chat.turnRetryOutage.stopped': {
    one: 'Retrying was stopped at {time}, after {count} attempt.',
    other: 'Retrying was stopped at {time}, after {count} attempts.',
  },
  'chat.turnRetryOutage.stoppedAt': 'Retrying was stopped at {time}.',
  'chat.turnRetryOutage.untimed.general': 'The model is unavailable. The turn will be tried again.',
  'chat.turnRetryOutage.untimed.recovered': 'The turn was cut off. Attempt {attempt} went through.',
  'chat.turnRetryOutage.untimed.server': 'The model’s server has errors. The turn will be tried again.',
  'chat.turnRetryOutage.untimed.stopped': 'The turn was cut off, and retrying was stopped.',
  'chat.turnRetryOutage.waiting.general': {
    one: 'The model has been unavailable since {time}. {count} attempt failed, and the turn will be tried again.',
    other: 'The model has been unavailable since {time}. {count} attempts failed, and the turn will be tried again.',
  },
  'chat.turnRetryOutage.waiting.server': {
    one: 'The model’s server has had errors since {time}. {count} attempt failed, and the turn will be tried again.',
    other: 'The model’s server has had errors since {time}. {count} attempts failed, and the turn will be tried again.',
  },
} as const satisfies MessageCatalog
