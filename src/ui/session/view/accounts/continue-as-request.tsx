/*
 * Continues a session with another account and puts a question in between when work is running.
 * The question arises in two ways: the session record already shows live work, or the mutation
 * reports through `onBusy` that the session is busy. In both cases the request waits in `asked`
 * until the person confirms, which sends it with `stopLiveWork`, or closes the dialog, which drops
 * it.
 */
import { useState, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useContinueSessionAs, type ContinueAsVariables } from '../actions/continuation.ts'
import { liveWorkOf, type LiveWork } from '../status/session-facts.ts'
import { accountPlainName, type AccountRow } from '#ui/work/agents/use-account-data.ts'

interface Confirmation extends ContinueAsVariables {
  /**
   * Required here, because the texts of the question name the account.
   */
  login: string
  /** The work that the change would stop. */
  work: LiveWork
}

export type ContinueAsOptions = Pick<ContinueAsVariables, 'resumeWork' | 'stopLiveWork' | 'trigger'>

export interface ContinueAsRequest {
  request: (session: SessionRecord, row: AccountRow, login?: string, options?: ContinueAsOptions) => void
  isPending: boolean
  /** The account of the running request. */
  pendingAccountId: string | null | undefined
  /** The question about running work. The caller draws it. */
  dialog: ReactNode
}

/** Continues a session with another account. It asks first when that would stop the agent's work. */
export function useContinueAsRequest(): ContinueAsRequest {
  const t = useTranslation()
  const [asked, ask] = useState<Confirmation | null>(null)
  const { isPending, mutate, variables } = useContinueSessionAs({
    onBusy(refused, work) {
      ask({ ...refused, login: refused.login ?? '', work })
      // Tells the mutation's hook that the question now deals with the refusal.
      return true
    },
  })
  const close = () => ask(null)
  return {
    isPending,
    pendingAccountId: isPending ? variables.accountId : undefined,
    request(session, row, login = accountPlainName(row.account), options = {}) {
      // An open question isn't replaced: further requests are dropped until it is settled.
      if (asked) return
      const wanted = { sessionId: session.id, accountId: row.accountId, login, ...options }
      // Whoever sets `stopLiveWork` has already decided, so the record isn't checked and the
      // request goes out at once.
      const work = options.stopLiveWork ? null : liveWorkOf(session)
      if (work) ask({ ...wanted, work })
      else mutate(wanted)
    },
    dialog: asked && (
      <ConfirmDialog
        open
        destructive
        title={t('session.continueAs.confirm.title', { login: asked.login })}
        description={t(`session.continueAs.confirm.${asked.work}`, { login: asked.login })}
        confirmLabel={t('session.continueAs.confirm.action')}
        onConfirm={() => {
          // `work` only chooses the text of the dialog; it is taken out so that it doesn't go
          // along as a variable of the mutation.
          const { work: _work, ...wanted } = asked
          close()
          mutate({ ...wanted, stopLiveWork: true })
        }}
        onClose={close}
      />
    ),
  }
}
