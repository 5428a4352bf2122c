/*
 * Chooses the translated sentence for a status update's notice by its kind and fills in the
 * notice's values. A missing notice and an unlisted kind both give undefined, so a caller has to
 * handle having no text.
 */
import type { StatusUpdate } from '#common/session/updates.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** The text for a status update's notice; undefined for a notice without one. */
export function sendFailureNoticeText(t: Translator, { notice }: Pick<StatusUpdate, 'notice'>): string | undefined {
  // Only two names exist here: a level other than "edit" is called by the name for "auto".
  const levelName = (level: string) => t(`approvals.mode.${level === 'edit' ? 'edit' : 'auto'}`)
  switch (notice?.kind) {
    case 'attachment_missing_at_send':
      return t('chat.attachmentMissingAtSend', { name: notice.name })
    case 'launch_pick_refused':
      return t('chat.launchPickRefused', { setting: notice.setting, value: notice.value })
    case 'elicitation_declined':
      return t('chat.elicitationDeclined')
    case 'conversation_forgotten':
      return t('chat.conversationForgotten')
    case 'mode_lowered_by_org':
      // The level has to follow the spread, so that its translated name replaces the raw value.
      return t('chat.modeLoweredByOrg', { ...notice, level: levelName(notice.level) })
    case 'mode_lowering_failed_by_org':
      return t('chat.modeLoweringFailedByOrg', { ...notice, level: levelName(notice.level) })
    case 'mcp_reapply_declined_by_org': {
      const level = levelName(notice.level)
      // The message has two places for the same level name.
      return t('chat.mcpReapplyDeclinedByOrg', { org: notice.org, level, allowed: level })
    }
    case 'turn_model_changed':
      return t('chat.turnModelChanged', { from: notice.from, to: notice.to })
    case 'turn_keeps_mode':
      return t('chat.turnKeepsMode', { agent: notice.agent, mode: notice.mode })
    case 'inbox_wake':
      return t('chat.inboxWake', { count: notice.unread })
    case 'limit_continue':
      return t('chat.limitContinue')
    case 'account_moved':
      return t('chat.accountMovedOther')
    default:
      return undefined
  }
}
