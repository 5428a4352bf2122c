/*
 * Shows the server's account and the local one, and answers with `keep` or `switch` on submit.
 * Cancelling or dismissing answers `cancel`, whatever is selected. The dialog doesn't close
 * itself, but stays until its owner stops rendering it. The selection starts at `keep` only on
 * mount, so each request needs an instance of its own.
 */
import { useState } from 'react'
import type { AccountChoice, AccountChoiceNotice } from '#common/remote/account-choice.ts'
import { RadioList, RadioListOption } from '#ui/components/inputs/radio-groups.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { FlowProps } from '#ui/shell/frame/flows.ts'

/** Asks whose account the server of another machine is to work with. */
export default function AccountChoiceDialog({ request, onAnswer }: FlowProps['account-choice']) {
  // The cast checks nothing at run time: the request has to carry both addresses, which are the
  // titles of the two options.
  const { connectionName: name, serverEmail, localEmail } = request as AccountChoiceNotice
  const t = useTranslation()
  // What changes nothing stands first, where the focus lands.
  const [choice, setChoice] = useState<'keep' | 'switch'>('keep')
  // Narrows what can be answered to `AccountChoice`, so a mistyped answer fails to compile.
  const answer = (given: AccountChoice) => onAnswer(given)
  // Also names the radio list, so that assistive technology gives the choice the same name as the
  // dialog.
  const title = t('remote.accountChoice.title', { name })
  return (
    <Dialog open onOpenChange={(next) => !next && answer('cancel')}>
      <DialogContent showCloseButton={false} showsOverCovers>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{t('remote.accountChoice.body')}</DialogDescription>
        </DialogHeader>
        <RadioList
          aria-label={title}
          name="server-account"
          value={choice}
          onValueChange={(value) => setChoice(value === 'switch' ? value : 'keep')}
        >
          <RadioListOption value="keep" title={serverEmail} description={t('remote.accountChoice.keep', { name })} />
          <RadioListOption value="switch" title={localEmail} description={t('remote.accountChoice.switch', { name })} />
        </RadioList>
        <DialogFooter>
          <Button onClick={() => answer('cancel')}>{t('common.cancel')}</Button>
          <Button variant="primary" onClick={() => answer(choice)}>
            {t('remote.accountChoice.submit')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
