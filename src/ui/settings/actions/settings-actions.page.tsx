/*
 * Shows either the list of actions with the preferred ones below it, or the editor for one action.
 * The page search decides which: opening a row or the add button writes an id into it, and closing
 * the editor empties it. List and editor both draw on the one stored actions setting, parsed anew
 * on each render, so a change appears here as soon as the settings are read again. Restoring all
 * defaults happens from the list, behind a confirmation.
 */
import { Plus } from 'lucide-react'
import { useCallback, useState } from 'react'
import {
  actionsSettingKey,
  isBuiltInActionId,
  parseActionsSetting,
  type ActionsSetting,
} from '#contract/prompts/actions.ts'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { listNamedActions } from '#ui/foundation/settings/named-actions.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { OpenRow, OpenRows, useRowFocus } from '#ui/components/settings/open-rows.tsx'
import { usePageSearch } from '#ui/components/settings/page-search.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { ActionEditor } from './action-editor.tsx'
import { PreferredActions } from './preferred-actions.tsx'
import type { ActionsSettingsSearch } from './settings-actions.search.ts'
import { useActionChange } from './use-action-change.ts'

/**
 * Shared by the add button and the lookup for the row focus, which must agree on it.
 */
const addButtonId = 'add-action'

/** The prompts that a person fires on tasks, issues and pull requests. */
export default function ActionsSettingsPage() {
  const t = useTranslation()
  const [{ action: opened }, show] = usePageSearch<ActionsSettingsSearch>()
  const { loaded, value } = useAppSetting(actionsSettingKey)
  // Must stay above the return for loading, as hooks have to run in the same order on each render.
  // The button is looked up when the callback runs and not during render, because it isn't in the
  // document while the editor is open. The empty dependency list keeps the callback the same
  // between renders.
  useRowFocus(
    opened,
    useCallback(() => document.getElementById(addButtonId), []),
  )
  // The editor must not mount before the settings are there. An existing action would be looked up
  // in vain, and the editor would start as for a new one and keep a random id, since it sets its
  // id just once.
  if (!loaded) return <LoadingStatus label={t('common.loading')} />
  const setting = parseActionsSetting(value)
  const actions = listNamedActions(value, t)
  if (opened === undefined) {
    return (
      <>
        <ActionList actions={actions} setting={setting} onOpen={(action) => show({ action })} />
        <PreferredActions actions={actions} />
      </>
    )
  }
  // The search value `new` is no action's id, so nothing is found and the editor gets undefined,
  // its sign to add one.
  const action = actions.find(({ id }) => id === opened)
  // The key makes another id mount a fresh editor. Without it the form and the id of the action
  // opened before would be kept.
  return (
    <ActionEditor
      key={opened}
      action={action}
      isChanged={setting.overrides[opened] !== undefined}
      onClose={() => show({})}
    />
  )
}

interface ActionListProps {
  actions: readonly PromptPreset[]
  setting: ActionsSetting
  onOpen: (id: string) => void
}

/**
 * Holds just the open state of the restore dialog; which row is open belongs to the page. The
 * restore button shows while at least one override is stored, so with none there is nothing to
 * confirm.
 */
function ActionList({ actions, setting, onOpen }: ActionListProps) {
  const t = useTranslation()
  const section = useSettingsSections()
  const [isRestoring, setRestoring] = useState(false)
  const { isPending, mutate } = useActionChange()
  // Three cases: a built-in action with an override gets the badge, an unchanged built-in one gets
  // nothing, and a person's own action is labelled as such.
  const asideOf = ({ id }: PromptPreset) =>
    isBuiltInActionId(id)
      ? setting.overrides[id] && <Badge>{t('settings.actions.changed')}</Badge>
      : t('settings.actions.own')
  return (
    <SettingAnchor settingId="actions.list">
      <SettingsSection
        {...section('action-list')}
        aside={
          <Button id={addButtonId} size="sm" onClick={() => onOpen('new')}>
            <Plus aria-hidden />
            {t('settings.actions.add')}
          </Button>
        }
      >
        <OpenRows label={t('settings.actions.allTitle')}>
          {actions.map((action) => (
            <OpenRow
              key={action.id}
              id={action.id}
              name={action.title}
              detail={action.content}
              aside={asideOf(action)}
              onOpen={() => onOpen(action.id)}
            />
          ))}
        </OpenRows>
        {Object.keys(setting.overrides).length > 0 && (
          <div>
            <Button size="sm" variant="quiet" onClick={() => setRestoring(true)}>
              {t('settings.actions.restoreAll')}
            </Button>
          </div>
        )}
        <ConfirmDialog
          open={isRestoring}
          destructive
          pending={isPending}
          title={t('settings.actions.restoreAllTitle')}
          description={t('settings.actions.restoreAllBody')}
          confirmLabel={t('settings.actions.restoreAll')}
          onConfirm={() =>
            mutate((app) => app.mutateActions({ kind: 'restore-all-defaults' }), {
              // Closes the dialog after success and failure alike; on failure the toast from
              // useActionChange says what went wrong.
              onSettled: () => setRestoring(false),
            })
          }
          onClose={() => setRestoring(false)}
        />
      </SettingsSection>
    </SettingAnchor>
  )
}
