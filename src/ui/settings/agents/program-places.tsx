/*
 * Draws a collapsible group in which one agent's program can be picked and, where the agent allows
 * it, its home folder moved. The picker builds its options from the binaries query, and both ways
 * of choosing, from the list or by browsing for a file, end in the same write followed by a new
 * read of that query. The picker keeps no copy of the choice, so what it displays is what the
 * query last returned. A request to reveal either setting opens the group first, since both are
 * inside it.
 */
import { FolderOpen } from 'lucide-react'
import { useId, useState } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { Select, SelectContent, SelectItem, SelectTrigger } from '#ui/components/inputs/select.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { CollapsibleGroup } from '#ui/components/surfaces/groups.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useClearSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAdapterBinaries } from '#ui/work/agents/adapter-queries.ts'
import { FolderControl } from '../frame/folder-control.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useSettingsAnchorRevealAnswer } from '../search/reveal-requests.ts'
import { settingAnchorId } from '#ui/foundation/settings/settings-entries.ts'
import { RescanButton } from './agents-overview.tsx'
import frameStyles from '#ui/components/settings/frame.module.css'
import styles from './agents.module.css'
import { autoProgram, listProgramOptions, type ProgramOption } from './program-options.ts'

/** Where the agent's program and its files lie. Few people ever need it. */
export function ProgramPlaces({ agent: { hasMovableHome, id } }: { agent: AgentListEntry }) {
  const t = useTranslation()
  // Only ever goes from false to true: once a reveal has asked for the group, it is forced open
  // for as long as this component stays mounted.
  const [isWanted, setWanted] = useState(false)
  useSettingsAnchorRevealAnswer((anchor) => {
    // The anchors are built from the same setting ids that the two `SettingAnchor`s below carry.
    // For an agent with the id `foo` they belong to `agents.foo.binary-path` and
    // `agents.foo.home-path`; the ids here and there must change together, or a reveal would leave
    // the group closed.
    const isHere = ['binary-path', 'home-path'].some((name) => anchor === settingAnchorId(`agents.${id}.${name}`))
    if (isHere) setWanted(true)
    // Tells the asker whether the anchor belongs to this group; false leaves the request
    // unanswered here.
    return isHere
  })
  return (
    <SettingsSection id={`agent-${id}-advanced`} title={t('settings.page.advanced')} aside={<RescanButton />}>
      <CollapsibleGroup label={t('settings.agents.places')} forceOpen={isWanted}>
        <div className={styles.places}>
          <ProgramPicker adapterId={id} />
          {hasMovableHome && <HomeFolder adapterId={id} />}
        </div>
      </CollapsibleGroup>
    </SettingsSection>
  )
}

function ProgramPicker({ adapterId }: { adapterId: string }) {
  const t = useTranslation()
  const id = useId()
  const key = agentSettingKey(adapterId, 'binaryPath')
  const { data, refetch } = useAdapterBinaries(adapterId)
  const { mutateAsync: store } = useSetSetting()
  const { mutateAsync: clear } = useClearSetting()
  const { pickFilePath } = useDirectoryPicker()
  const { agent } = useBackendClient()
  // Empty until the binaries have been read. `current` is then undefined too, so the trigger has
  // no label, while the select already has the value `auto`.
  const options = data ? listProgramOptions(data) : []
  // A `selectedPath` of null stands for the automatic choice. A path that is no longer among the
  // candidates is still found, because `listProgramOptions` adds an entry for it.
  const current = options.find(({ value }) => value === (data?.selectedPath ?? autoProgram))

  // Null goes back to the automatic choice by clearing the setting, so the word `auto` is never
  // stored. A path is stored as JSON text: `/opt/foo` becomes `"/opt/foo"`, quotes included.
  async function choose(path: string | null) {
    await (path === null ? clear(key) : store({ key, value: JSON.stringify(path) }))
    // Has to follow the write, as a read made earlier could still bring the old `selectedPath`. If
    // the write throws, this is skipped and the error reaches `logFailure` through the caller.
    await refetch()
  }
  async function browse() {
    const path = await pickFilePath({ title: t('settings.browse') })
    // Without a picked file nothing is checked or stored, and the earlier choice stays.
    if (!path) return
    // A path picked by hand is checked by the backend before it is stored, unlike the listed
    // candidates. A refused one leaves the setting untouched, and the verdict's `reason` selects
    // the text of the toast, so each reason needs its own translation key.
    const verdict = await agent.validateBinaryPath(path)
    if (verdict.valid) await choose(path)
    else toast.error({ title: t(`settings.agents.binaryPicker.invalid.${verdict.reason}`, { path }) })
  }
  return (
    <SettingAnchor settingId={`agents.${adapterId}.binary-path`}>
      <SettingField
        label={t('settings.agents.binaryPicker.label')}
        htmlFor={id}
        help={t('settings.catalog.agents.binary-path.description')}
        settingKey={key}
        layout="stack"
      >
        <div className={frameStyles.withButton}>
          <Select
            value={current?.value ?? autoProgram}
            onValueChange={(value) =>
              logFailure('choosing the program of an agent', choose(value === autoProgram ? null : value))
            }
          >
            <SelectTrigger
              id={id}
              aria-label={t('settings.agents.binaryPicker.candidatesLabel')}
              className={styles.wide}
            >
              {current && <ProgramLabel option={current} />}
            </SelectTrigger>
            <SelectContent>
              {options.map((option) => (
                <SelectItem key={option.value} value={option.value}>
                  <ProgramLabel option={option} />
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
          <IconButton
            label={t('settings.browse')}
            onClick={() => logFailure('choosing the program of an agent', browse())}
          >
            <FolderOpen aria-hidden />
          </IconButton>
        </div>
      </SettingField>
    </SettingAnchor>
  )
}

/**
 * Used both for the closed trigger and for each entry of the list. The automatic option displays
 * the path and version of the first candidate next to its own name; with no candidates its path is
 * null and the "not found" text takes that place.
 */
function ProgramLabel({ option: { isAuto, path, version } }: { option: ProgramOption }) {
  const t = useTranslation()
  return (
    <span className={styles.program}>
      {isAuto && <span>{t('settings.agents.binaryPicker.auto')}</span>}
      {path ? (
        <TruncationTooltip content={path}>
          <code>{path}</code>
        </TruncationTooltip>
      ) : (
        <span>{t('settings.agents.binaryPicker.notFound')}</span>
      )}
      <span aria-hidden>|</span>
      <span>{version ?? t('settings.agents.binaryPicker.versionUnknown')}</span>
    </span>
  )
}

/**
 * Rendered only for agents with `hasMovableHome`. Unlike the program picker it holds no state or
 * checks of its own and leaves reading and storing to `FolderControl`.
 */
function HomeFolder({ adapterId }: { adapterId: string }) {
  const t = useTranslation()
  return (
    <SettingAnchor settingId={`agents.${adapterId}.home-path`}>
      <FolderControl
        settingKey={agentSettingKey(adapterId, 'homePath')}
        label={t('settings.agents.homePath')}
        help={t('settings.agents.homePathHelp')}
      />
    </SettingAnchor>
  )
}
