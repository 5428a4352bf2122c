/*
 * Decides whether a hint about the next limit stands below the bar, and stores the answer "Not
 * now". `limitAutomaticHint` builds the hint from the context and the options, with a command in
 * each button. `useLimitHintDismissal` reads and writes the setting that ends the offer.
 */
import { useSettingWithLocal, useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import type { LimitAction, LimitContinueOption } from './limit-bar-model.ts'
import type { LimitContext } from './limit-steps.ts'

export type LimitHint =
  | { kind: 'saved'; sentence: string; settings: LimitAction }
  | { kind: 'offer'; label: string; text: string; choices: LimitAction[]; notNow: LimitAction }

/** Offers to do automatically next time what the person is asked now. */
export function limitAutomaticHint(
  { hintAutomatic, hintSaved, mode, t }: Pick<LimitContext, 't' | 'hintSaved' | 'hintAutomatic' | 'mode'>,
  options: readonly LimitContinueOption[],
): LimitHint | null {
  // Comes first because a choice made in the hint changes the mode from `ask`, and the check below
  // would then hide the confirmation.
  if (hintSaved) {
    const label = t('session.limitBar.hintSettings')
    return {
      kind: 'saved',
      sentence: t('session.limitBar.hintSaved', { settings: label }),
      settings: { id: 'settings', label, variant: 'ghost', command: { kind: 'limitSettings' } },
    }
  }
  if (!hintAutomatic || mode !== 'ask') return null
  // Going on with another account is offered only if at least one has the state `available`;
  // otherwise waiting is the single choice.
  const hasOther = options.some(({ row }) => row?.state === 'available')
  return {
    kind: 'offer',
    label: t('session.limitBar.hintLabel'),
    text: t('session.limitBar.hintText'),
    choices: [
      {
        id: 'hintWait',
        label: t('session.limitBar.hintAfterReset'),
        ariaLabel: t('session.limitBar.hintAfterResetAria'),
        variant: 'secondary',
        command: { kind: 'setMode', mode: 'wait', fromHint: true },
      },
      ...(hasOther
        ? [
            {
              id: 'hintAutomatic',
              label: t('session.limitBar.hintOnAccount'),
              ariaLabel: t('session.limitBar.hintOnAccountAria'),
              variant: 'secondary' as const,
              command: { kind: 'setMode', mode: 'automatic', fromHint: true } as const,
            },
          ]
        : []),
    ],
    notNow: {
      id: 'hintNotNow',
      label: t('session.limitBar.hintNotNow'),
      variant: 'ghost',
      command: { kind: 'dismissHint' },
    },
  }
}

const dismissedKey = 'agents.limitAutomaticHintDismissed'

/** Remembers that the person has answered "Not now", so that they aren't asked again. */
export function useLimitHintDismissal() {
  const { loaded, value } = useSettingWithLocal(dismissedKey)
  const { mutate } = useSetSetting()
  // False until the settings are loaded, so the hint doesn't flash up for someone who has already
  // dismissed it.
  const show = loaded && value !== true
  return {
    show,
    dismiss() {
      if (value !== true) mutate({ key: dismissedKey, value: JSON.stringify(true) })
    },
  }
}
