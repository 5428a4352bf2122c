/*
 * Draws the app-update indicator for the end side of the top bar. The update status and the last
 * check are reduced to one phase, and that phase picks a short-lived chip, a button inside a hover
 * card, or nothing. Both buttons read the same update status themselves instead of taking props,
 * and both open the same card.
 */
import { Check, RotateCw } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useHoverCard } from '#ui/components/primitives/hover-cards/hover-card.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '#ui/components/surfaces/hover-cards.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { TopBarShed, useIsShed } from '../frame/top-bar/shed.tsx'
import { restartToUpdate, useAppUpdates } from './app-updates.ts'
import { describeDownloadTitle } from './download-texts.ts'
import { UpdateCard } from './update-card.tsx'
import { restartButtonLabel, updateIndicatorPhase } from './update-row.ts'
import styles from './updates.module.css'

/**
 * Passed to both useIsShed and TopBarShed, so a button turns icon-only at the same step at which
 * its label goes. With two different values it could be icon-only with its label still drawn.
 */
const labelShedAt = 2

/** Says that a newer version is on its way, and restarts into it. */
function UpdateReadyButton() {
  const t = useTranslation()
  const { status, check } = useAppUpdates()
  const phase = updateIndicatorPhase(status, check)
  if (phase === 'checking') return <StatusChip icon={<Spinner size="sm" />} text={t('update.checking')} />
  if (phase === 'up-to-date') return <UpToDateChip />
  if (phase !== 'update' && phase !== 'downloading') return null
  // Only 'update' and 'downloading' get this far. The download button has no click action of its
  // own, so a click pins the card; a click on the other button restarts.
  return (
    <HoverCard pinOnClick={phase === 'downloading'}>
      {phase === 'update' ? <RestartButton /> : <DownloadButton />}
      <HoverCardContent align="end">
        <UpdateCard />
      </HoverCardContent>
    </HoverCard>
  )
}

function RestartButton() {
  const t = useTranslation()
  const { status } = useAppUpdates()
  // Takes the dispatch of the surrounding HoverCard, so this button has to be rendered inside one.
  const { dispatch } = useHoverCard()
  return (
    <HoverCardTrigger>
      <Button
        size="sm"
        iconOnly={useIsShed(labelShedAt)}
        loading={status.restart.phase === 'installing'}
        data-hit-area
        onClick={() => {
          // An open card stays, and says what the restart waits for.
          dispatch({ type: 'interact' })
          restartToUpdate()
        }}
      >
        <RotateCw aria-hidden />
        <TopBarShed at={labelShedAt}>{t(restartButtonLabel(status))}</TopBarShed>
      </Button>
    </HoverCardTrigger>
  )
}

function DownloadButton() {
  const t = useTranslation()
  // Without a download the button keeps its spinner and has no label.
  const { download } = useAppUpdates().status
  return (
    <HoverCardTrigger>
      <Button variant="quiet" size="sm" iconOnly={useIsShed(labelShedAt)} data-hit-area>
        <Spinner size="sm" />
        <TopBarShed at={labelShedAt}>{download && describeDownloadTitle(t, download.phase)}</TopBarShed>
      </Button>
    </HoverCardTrigger>
  )
}

const StatusChip = ({ icon, text }: { icon: ReactNode; text: string }) => (
  <span role="status" className={styles.chip}>
    {icon}
    <TopBarShed at={labelShedAt}>{text}</TopBarShed>
  </span>
)

const readableForMs = 5000

/** The answer to a check, for as long as it takes to read it. */
function UpToDateChip() {
  const t = useTranslation()
  // Starts true on each mount. Once hidden, the chip comes back only after the parent has rendered
  // another phase in between, which unmounts this one.
  const [isShown, setShown] = useState(true)
  useEffect(() => {
    const timer = setTimeout(() => setShown(false), readableForMs)
    // The phase can change before the five seconds are over; the timer must not outlive the chip.
    return () => clearTimeout(timer)
  }, [])
  if (!isShown) return null
  return (
    <StatusChip icon={<Check aria-hidden className={iconClass('sm', styles.done)} />} text={t('update.upToDate')} />
  )
}

export default { side: 'end', order: 20, Component: UpdateReadyButton } satisfies TopBarSlot
