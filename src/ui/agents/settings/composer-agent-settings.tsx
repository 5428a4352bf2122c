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
  /** The choice of agent and account; missing where both are settled. */
  agent?: AgentChoice | undefined
  /** The choices with several values: the model first. */
  groups: readonly SettingsGroup[]
  toggles: readonly SettingToggle[]
  preset?: SettingsGroup | undefined
  savePreset?: SavePresetProps | undefined
  /** Missing for agents without a list of MCP servers. */
  mcp?: McpSettings | undefined
  /** Shown below the rows of the panel. */
  children?: ReactNode
}

interface McpSettings {
  /** A switch for each server; empty for agents whose servers can't be switched for one session. */
  servers: readonly SettingToggle[]
  /** How many servers the agent has, with those that can't be switched here. */
  count: number
  /** The button that opens the management of the servers. */
  manage: ReactNode
  restart?: McpRestart | undefined
}

interface ComposerAgentSettingsProps extends AgentSettings {
  /** The current choices in few words, as the button shows them. */
  summary: string
  /** The agent's mode. It has a menu beside the button, and in a narrow pane a row of the panel. */
  mode: SettingsGroup | undefined
  /** Whether the agent asks before it edits, in a word or two, where that is known. Shown at every width. */
  freedom: string | undefined
  onOpenChange?: (open: boolean) => void
}

/** The fit stage (see `useScopeFitStage`) from which on the mode is a row of the panel, and no menu beside its button. */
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
            // The press leaves the focus in the text, so that the person writes on there when the panel closes.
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
          {/* The rows in this panel have room, however narrow the composer is. */}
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
