/*
 * Shows a dialog with the version, build details and year of the running application, and lets the
 * details be copied. The 'show-about' command sets the page value isAboutShown, and the dialog is
 * mounted only while that value is true, so closing it discards its state. The facts are gathered
 * once for each opening. The button for the release notes passes the version on through
 * shownNotes, which belongs to another host.
 */
import { useRouter } from '@tanstack/react-router'
import { useState } from 'react'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { CopyButton } from '#ui/components/surfaces/copy-button.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Dialog, DialogContent, DialogFooter, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { OnboardingNarrationProvider, useHintedMood, useMascotHint } from '#ui/onboarding/narration/mascot-hints.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useAppCommand } from '#ui/shell/commands/app-command.ts'
import { SkyBackdrop, SkyHeroOrbit } from '#ui/shell/sky/sky-backdrop.tsx'
import { shownNotes } from '../whats-new/shown-notes.ts'
import { isAboutShown } from './about-shown.ts'
import { buildAboutDetails, type AboutDetails } from './about-details.ts'
import styles from './about.module.css'

function AboutDialogHost() {
  useAppCommand('show-about', () => isAboutShown.set(true))
  return (
    usePageValue(isAboutShown) && (
      <OnboardingNarrationProvider orv>
        <AboutDialog onClose={() => isAboutShown.set(false)} />
      </OnboardingNarrationProvider>
    )
  )
}

function gatherFacts(version: string): AboutDetails {
  // Without a bridge, or without a binding kind in it, the binding counts as 'local'. The other
  // three are then undefined when there is no bridge, and an undefined fromCheckout gives the
  // channel 'production'.
  const { bindingKind: binding = 'local', fromCheckout, devInstance, system } = getHostBridge() ?? {}
  const now = new Date()
  const channel = fromCheckout ? 'source' : 'production'
  return buildAboutDetails({ version, channel, fromCheckout, devInstance, system, binding, now })
}

/** Which Orvane this is, also as text for a report. */
function AboutDialog({ onClose }: { onClose: () => void }) {
  const t = useTranslation()
  const { appVersion } = contextOf(useRouter())
  // The initialiser runs on the first render only, so the time and the text to copy stay the same
  // while the dialog renders again.
  const [facts] = useState(() => gatherFacts(appVersion))
  const { version, channel, devLine, details, year } = facts
  // The first line of the details is left out on screen, but the copy button still gets the whole
  // text. When there is a devLine, it goes last and any line that starts with 'Build: ' is dropped
  // in its favour. The lines serve as React keys, so no two may be equal.
  const [, ...lines] = details.split('\n')
  const { mood } = useHintedMood('idle')
  const [copying, reading] = [useMascotHint('listening'), useMascotHint('found')]
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent aria-describedby={undefined}>
        <div className={styles.about}>
          <SkyBackdrop orbit="none" outerOrbit={false} className={styles.sky}>
            <SkyHeroOrbit />
            <Mascot mood={mood} size={144} followPointer />
          </SkyBackdrop>
          <DialogTitle>{t('about.title')}</DialogTitle>
          <p>
            {version}
            {channel && ` (${channel})`}
          </p>
          {lines
            .filter((line) => !devLine || !line.startsWith('Build: '))
            .concat(devLine ?? [])
            .map((line) => (
              <small key={line}>{line}</small>
            ))}
          <small>{t('about.notice', { year })}</small>
        </div>
        <DialogFooter>
          <span {...copying}>
            <CopyButton
              text={details}
              label={t('about.copy')}
              copiedLabel={t('about.copied')}
              announcement={t('about.copied')}
            />
          </span>
          <Button
            {...reading}
            onClick={() => {
              // Both values are set in the same click: this dialog goes away and the release notes
              // take its place, instead of opening over it.
              onClose()
              shownNotes.set({ version })
            }}
          >
            {t('about.releaseNotes')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: AboutDialogHost } satisfies HostSlot
