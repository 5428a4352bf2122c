import { Download } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { engineNames } from '#ui/voice/engine/engine-names.ts'
import { useVoiceEngine } from '#ui/voice/engine/use-voice-engine.ts'
import { useVoiceSetup } from '#ui/voice/engine/use-voice-setup.ts'
import type { WhisperSetup } from '#ui/voice/engine/whisper-setup.ts'
import styles from './dictation.module.css'
import { voiceEngineOffers, type VoiceEngineOffer } from './engine-offers.ts'

/** The speech models that this machine could run, to be installed with one press. */
export function VoiceSetup({ onOpenSettings }: { onOpenSettings: (() => void) | undefined }) {
  const t = useTranslation()
  const engine = useVoiceEngine()
  const { state, installWhisper, cancelWhisper } = useVoiceSetup(engine)
  const offers = voiceEngineOffers(state, engine.selected ?? null)
  return (
    <div className={styles.setup}>
      <h2>{t('chat.voice.setup.title')}</h2>
      <p>{t('chat.voice.setup.body')}</p>
      <ul>
        {offers.map((offer) => (
          <EngineOffer
            key={offer.engine}
            offer={offer}
            phase={state.whisper.setup as WhisperSetup | null}
            onInstall={() => installWhisper()}
            onCancel={cancelWhisper}
          />
        ))}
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
  phase: Pick<WhisperSetup, 'phase' | 'percent'> | null
  onInstall: () => void
  onCancel: () => void
}

function EngineOffer({ offer, phase: install, onInstall, onCancel }: EngineOfferProps) {
  const t = useTranslation()
  const name = engineNames[offer.engine as keyof typeof engineNames]
  const step = install && install.phase !== 'error' ? t(`chat.voice.setup.${install.phase}`) : undefined
  return (
    <li className={styles.offer}>
      <div className={styles.offerText}>
        <strong>{name}</strong>
        <span role={step ? 'status' : undefined}>
          {step ?? (offer.size ? t('chat.voice.setup.size', { size: offer.size }) : t('chat.voice.setup.automatic'))}
        </span>
      </div>
      {step ? (
        <Button size="sm" onClick={onCancel}>
          {t('chat.voice.setup.cancel')}
        </Button>
      ) : (
        <Button
          size="sm"
          variant={offer.recommended ? 'primary' : 'secondary'}
          disabled={offer.disabled}
          onClick={onInstall}
        >
          <Download aria-hidden />
          {t('chat.voice.setup.install', { engine: name })}
        </Button>
      )}
      {step && <ProgressBar tone="info" percent={install?.percent ?? 0} label={step} className={styles.progress!} />}
    </li>
  )
}
