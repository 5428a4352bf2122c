import { ChevronDown, SlidersHorizontal } from 'lucide-react'
import { Children, type ReactNode } from 'react'
import {
  FitStageScope,
  HideFromStage,
  ShowFromStage,
  ShrinkingText,
  useScopeFitStage,
} from '#ui/components/fit/fit-stage.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AgentPicker, type AgentChoice } from './agent-picker.tsx'
import { summarizePicks } from './picks-summary.ts'
import type { SavePresetProps, SettingsGroup } from './presets.ts'
import { SavePresetButton } from './save-preset.tsx'
import {
  McpRestartRow,
  SettingRow,
  SettingsGroupDropdown,
  SettingToggleItem,
  type McpRestart,
  type SettingToggle,
} from './settings-parts.tsx'
import styles from './settings.module.css'

export interface AgentSettings {
  /** The agent and its account; nothing where they are settled. */
  agent?: AgentChoice | undefined
  /** The model first, and then whatever else has several values. */
  groups: readonly SettingsGroup[]
  toggles: readonly SettingToggle[]
  preset?: SettingsGroup | undefined
  savePreset?: SavePresetProps | undefined
  /** Nothing for agents without a list of servers. */
  mcp?: McpSettings | undefined
  /** Below the rows. */
  children?: ReactNode
}

interface McpSettings {
  /** None for agents whose servers can't be switched for one session. */
  servers: readonly SettingToggle[]
  /** Of all servers. */
  count: number
  /** The button that leads to everything else that can be done to them. */
  manage: ReactNode
  restart?: McpRestart | undefined
}

interface ComposerAgentSettingsProps extends AgentSettings {
  /** What is chosen, in few words. */
  summary: string
  /** A menu beside the button, which in a narrow pane is among the other settings. */
  mode: SettingsGroup | undefined
  /** Whether the agent asks before it edits, where that is known. It can be read in any pane. */
  freedom: string | undefined
  onOpenChange?: (open: boolean) => void
}

/** In a narrow pane, the mode is chosen among the other settings. */
export const modeShedAt = 4

/** The button beside a prompt that tells with which model its agent runs, and the panel in which that is changed. */
export function ComposerAgentSettings(props: ComposerAgentSettingsProps) {
  const { summary, mode, freedom, onOpenChange, children, ...settings } = props
  const t = useTranslation()
  const isShed = useScopeFitStage() >= modeShedAt
  const modeText = freedom ?? summarizePicks({ groups: mode ? [mode] : [] })
  const shedMode = isShed ? modeText : ''
  return (
    <>
      <Popover {...(onOpenChange && { onOpenChange })}>
        <PopoverTrigger asChild>
          <Button
            variant="ghost"
            size="sm"
            aria-label={t('composer.settings.open', { summary: shedMode ? `${summary} · ${shedMode}` : summary })}
            title={shedMode || undefined}
            className={styles.trigger}
            // Who closes the panel writes on where they were.
            onMouseDown={(event) => event.preventDefault()}
          >
            <SlidersHorizontal aria-hidden />
            <HideFromStage at={2}>
              <span className={styles.cut}>{summary}</span>
            </HideFromStage>
            {modeText && (
              <ShowFromStage at={modeShedAt}>
                <ShrinkingText from={5} floorClassName={styles.meaning} className={styles.cut}>
                  {modeText}
                </ShrinkingText>
              </ShowFromStage>
            )}
          </Button>
        </PopoverTrigger>
        <PopoverContent side="top" aria-label={t('composer.settings.title')} className={styles.panel}>
          {/* Its rows have room, whatever the composer lacks. */}
          <FitStageScope stage={0}>
            <AgentSettingsRows {...settings}>
              {isShed && mode && (
                <SettingRow label={mode.label}>
                  <SettingsGroupDropdown group={mode} />
                </SettingRow>
              )}
              {children}
            </AgentSettingsRows>
          </FitStageScope>
        </PopoverContent>
      </Popover>
      {(mode || freedom) && (
        <HideFromStage at={modeShedAt}>
          {mode ? (
            <SettingsGroupDropdown group={mode} variant="ghost" />
          ) : (
            <span className={styles.meaning}>{freedom}</span>
          )}
        </HideFromStage>
      )}
    </>
  )
}

function AgentSettingsRows({ agent, children, groups, mcp, preset, savePreset, toggles }: AgentSettings) {
  const t = useTranslation()
  const hasPicks = groups.length > 0 || toggles.length > 0
  const isEmpty = !hasPicks && !agent && !mcp && Children.toArray(children).length === 0
  return (
    <>
      {agent && (
        <SettingRow label={t('composer.settings.agent')}>
          <AgentPicker choice={agent} />
        </SettingRow>
      )}
      {groups.map((group) => (
        <SettingRow key={group.id} label={group.label}>
          <SettingsGroupDropdown group={group} />
        </SettingRow>
      ))}
      {toggles.length > 0 && (
        <SettingRow label={t('composer.settings.more')}>
          <ToggleMenu
            label={t('composer.settings.more')}
            summary={namesOn(toggles) || t('composer.settings.more.none')}
            toggles={toggles}
          />
        </SettingRow>
      )}
      {mcp && (
        <SettingRow label={t('composer.settings.mcp')}>
          {mcp.servers.length > 0 ? (
            <ToggleMenu
              label={t('composer.settings.mcp')}
              summary={t('composer.settings.mcp.on', {
                on: String(mcp.servers.filter(({ checked }) => checked).length),
                all: String(mcp.servers.length),
              })}
              toggles={mcp.servers}
            />
          ) : (
            <span>{t('composer.settings.mcp.count', { count: mcp.count })}</span>
          )}
          {mcp.manage}
        </SettingRow>
      )}
      {mcp?.restart && <McpRestartRow {...mcp.restart} />}
      {(preset || (savePreset && hasPicks)) && (
        <SettingRow label={t('composer.settings.preset')}>
          {preset ? <SettingsGroupDropdown group={preset} /> : <span>{t('composer.settings.preset.none')}</span>}
          {savePreset && <SavePresetButton {...savePreset} />}
        </SettingRow>
      )}
      {isEmpty && <p className={styles.empty}>{t('composer.settings.noOptions')}</p>}
      {children}
    </>
  )
}

const namesOn = (toggles: readonly SettingToggle[]) =>
  toggles
    .filter(({ checked }) => checked)
    .map(({ name }) => name)
    .join(', ')

interface ToggleMenuProps {
  label: string
  summary: string
  toggles: readonly SettingToggle[]
}

/** Several switches behind one button, which says how many are on. */
const ToggleMenu = ({ label, summary, toggles }: ToggleMenuProps) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <Button size="sm" aria-label={`${label}: ${summary}`} className={styles.trigger}>
        <span className={styles.cut}>{summary}</span>
        <ChevronDown aria-hidden />
      </Button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end" className={styles.menu}>
      {toggles.map((toggle) => (
        <SettingToggleItem key={toggle.key} toggle={toggle} />
      ))}
    </DropdownMenuContent>
  </DropdownMenu>
)
