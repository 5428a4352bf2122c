import type { OfferableHostProfile } from '#contract/desktop-channels/profiles.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { formatRelativeTime } from '#common/text/format-date.ts'

/**
 * Describes a profile by what is in use there, so that people can tell profiles without a name, or of one name, apart.
 */
export function describeUse(
  { id, name, lastConnectedAt, serverAccountEmail }: OfferableHostProfile,
  t: Translator,
): string {
  const used =
    lastConnectedAt !== null &&
    t('remote.profiles.lastUsed', { time: formatRelativeTime(lastConnectedAt, false, Date.now(), t.locale) })
  return [name === null && id, serverAccountEmail, used].filter(Boolean).join(' · ')
}
