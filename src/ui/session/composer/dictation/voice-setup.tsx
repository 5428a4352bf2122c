/*
 * Combines the selected engine with the setup state into a list of offers, and draws one row for
 * each. VoiceSetup gets the setup state and its actions from useVoiceSetup; a row gets only its
 * own step and two callbacks bound to its engine, so EngineOffer keeps no state. While a row has a
 * step, it shows the phase, a cancel button and a progress bar. Without one, it shows the size and
 * the install button.
 */
import { Download } from 'lucide-react'
import type { VoiceEngineChoice } from '#contract/voice-models/engines.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { engineNames } from '#ui/voice/engine/engine-names.ts'
import { useVoiceEngine } from '#ui/voice/engine/use-voice-engine.ts'
import { useVoiceSetup, type SetupStep } from '#ui/voice/engine/use-voice-setup.ts'
import styles from './dictation.module.css'
import { voiceEngineOffers, type VoiceEngineOffer } from '#ui/voice/dictation/engine-offers.ts'

/** Lists the speech models that this machine can run, each with a button that installs it. */
export function VoiceSetup({ onOpenSettings }: { onOpenSettings: (() => void) | undefined }) {
  const t = useTranslation()
  const engine = useVoiceEngine()
  const { state, stepOf, install, cancel } = useVoiceSetup(engine)
  const offers = voiceEngineOffers(state, engine.selected ?? null)
  return (
    <div className={styles.setup}>
      <h2>{t('chat.voice.setup.title')}</h2>
      <p>{t('chat.voice.setup.body')}</p>
      <ul>
        {offers.map((offer) => {
          // The cast checks nothing at run time. This one value is the row's key, and also picks
          // its name, its step and the engine that both callbacks act on.
          const choice = offer.engine as VoiceEngineChoice
          return (
            <EngineOffer
              key={choice}
              offer={offer}
              name={engineNames[choice]}
              step={stepOf(choice)}
              onInstall={() => void install(choice)}
              onCancel={() => cancel(choice)}
            />
          )
        })}
      </ul>
      {onOpenSettings && (
        <Button variant="quiet" size="sm" onClick={onOpenSettings}>
          {t('chat.voice.setup.settings')}
        </Button>
      )}
    </div>
  )
}

interface EngineOfferProps {
  offer: VoiceEngineOffer
  name: string
  /**
   * Null makes the row offer the install button. A step without a percent draws its bar at 0.
   */
  step: SetupStep | null
  onInstall: () => void
  onCancel: () => void
}

function EngineOffer({ offer, name, step, onInstall, onCancel }: EngineOfferProps) {
  const t = useTranslation()
  // Stays null without a step, so that the ?? below falls through to the size, or to the automatic
  // text when the offer has no size. Each phase needs a translation under chat.voice.setup.
  const doing = step && t(`chat.voice.setup.${step.phase}`)
  return (
    <li className={styles.offer}>
      <div className={styles.offerText}>
        <strong>
          {name} {offer.recommended && <Badge size="compact">{t('settings.voice.recommendedBadge')}</Badge>}
        </strong>
        <span role={doing ? 'status' : undefined}>
          {doing ?? (offer.size ? t('chat.voice.setup.size', { size: offer.size }) : t('chat.voice.setup.automatic'))}
        </span>
      </div>
      {doing ? (
        <Button size="sm" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
      ) : (
        <Button
          size="sm"
          variant={offer.recommended ? 'primary' : 'secondary'}
          disabled={offer.disabled}
          aria-label={t('chat.voice.setup.install', { engine: name })}
          onClick={onInstall}
        >
          <Download aria-hidden />
          {t('settings.voice.install')}
        </Button>
      )}
      {doing && <ProgressBar tone="info" percent={step?.percent ?? 0} label={doing} className={styles.progress!} />}
    </li>
  )
}
