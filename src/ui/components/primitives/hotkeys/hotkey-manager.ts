import { HotkeyCatalog, type HotkeyBinding } from '#contract/hotkeys/catalog.ts'
import { terminalKeyRouting } from '#contract/hotkeys/terminal-routing.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { isResting } from '#ui/foundation/kept-view.ts'
import { appliesOnPlatform, commandOf, findHotkeyDefinition, type HotkeyBindings } from './bindings.ts'
import { commandDeclined, createCommandBus, type CommandBus } from './command-bus.ts'
import { matchesCombo, readKeyCombo } from './key-combo.ts'
import { zonesAround } from './zones.ts'

export interface HotkeyManager {
  /** Where components register what a command does. */
  readonly bus: CommandBus
  /** Follows where in the page a person is; answers the function that ends it. */
  attach(): () => void
  setDefinitions(bindings: HotkeyBindings): void
  /** Runs the command of a key press. False when the press is nobody's here. */
  handleKeyDown(event: KeyboardEvent): boolean
  /** Whether a command of the page would take this key press. */
  wouldHandle(event: KeyboardEvent): boolean
  /** Whether the event runs a command that comes before whatever a terminal would do with the key. */
  wouldHandleAlways(event: KeyboardEvent): boolean
  isEligible(command: string): boolean
  executeById(command: string): boolean
  /** Hears each command that a key press ran. @uncalled */
  subscribeCommandKeys(listener: (command: string) => void): () => void
  /** Hears when other commands than before may be eligible. */
  subscribeEligibility(listener: () => void): () => void
}

export function createHotkeyManager({ isMac, isDesktop }: { isMac: boolean; isDesktop: boolean }): HotkeyManager {
  const bus = createCommandBus()
  const keyListeners = new ListenerSet<string>()
  const eligibilityListeners = new ListenerSet<void>()
  let bindings: HotkeyBindings = HotkeyCatalog
  /** What was last pressed or got the focus: a press on plain text also says where a person is. */
  let place: Element | null = null

  const activeZones = () => zonesAround(place?.isConnected && !isResting(place) ? place : document.activeElement)
  const announceEligibility = () => eligibilityListeners.call()
  bus.onChange(announceEligibility)

  /** Keys that the main process or the application menu takes never count here. */
  const isForPage = ({ id }: HotkeyBinding) => {
    const definition = findHotkeyDefinition(id)
    return definition?.layer !== 'main' && !definition?.menuOwnsKey && (isDesktop || !definition?.desktopOnly)
  }

  /** A terminal treats a person's own combination by its key, whatever the command's own one was. */
  const withRouting = (binding: HotkeyBinding): HotkeyBinding => {
    const { id, combo, macOnly, nonMacOnly } = binding
    if (findHotkeyDefinition(id)?.combo === combo) return binding
    const platform = { ...(macOnly && { macOnly }), ...(nonMacOnly && { nonMacOnly }) }
    return { id, combo, ...platform, ...terminalKeyRouting(combo, [], isMac) }
  }

  /** One key may belong to several commands: the one nearest to where the person is takes it. */
  function findHandlers(event: KeyboardEvent) {
    const zones = activeZones()
    const candidates = bindings
      .filter((binding) => matchesCombo(event, binding.combo, isMac) && !isKeptByField(event, binding, isMac))
      .flatMap((binding) => bus.handlersFor(commandOf(binding.id), zones).map((eligible) => ({ ...eligible, binding })))
    return candidates
      .filter(({ binding }) => {
        const winner = findHotkeyDefinition(binding.id)?.yieldsTo
        return !winner || !candidates.some((other) => other.binding.id === winner)
      })
      .toSorted((a, b) => b.depth - a.depth)
  }

  return {
    bus,

    attach() {
      const follow = ({ target }: Event) => {
        const before = activeZones()
        place = target instanceof Element ? target : null
        if (activeZones() !== before) announceEligibility()
      }
      document.addEventListener('focusin', follow, true)
      document.addEventListener('pointerdown', follow, true)
      return () => {
        document.removeEventListener('focusin', follow, true)
        document.removeEventListener('pointerdown', follow, true)
      }
    },

    setDefinitions(next) {
      bindings = next
        .filter((binding) => binding.combo && appliesOnPlatform(binding, isMac) && isForPage(binding))
        .map(withRouting)
    },

    handleKeyDown(event) {
      if (event.defaultPrevented || event.isComposing) return false
      for (const { handler, binding } of findHandlers(event)) {
        // A held key runs most commands once, and still isn't the browser's.
        const isRepeat = event.repeat && !findHotkeyDefinition(binding.id)?.repeatable
        if (!isRepeat && handler(event) === commandDeclined) continue
        event.preventDefault()
        if (!isRepeat) keyListeners.call(commandOf(binding.id))
        return true
      }
      return false
    },

    wouldHandle: (event) => findHandlers(event).length > 0,
    wouldHandleAlways: (event) => findHandlers(event).some(({ binding }) => binding.terminalYieldsAlways),

    isEligible: (command) => bus.handlersFor(command, activeZones()).length > 0,
    executeById: (command) =>
      bus.handlersFor(command, activeZones()).some(({ handler }) => handler() !== commandDeclined),

    subscribeCommandKeys: keyListeners.add,
    subscribeEligibility: eligibilityListeners.add,
  }
}

/** Whether a terminal or a text field that has the focus needs the key itself. */
function isKeptByField(event: KeyboardEvent, binding: HotkeyBinding, isMac: boolean): boolean {
  const { target } = event
  if (!(target instanceof HTMLElement)) return false
  if (binding.terminalKeepsCtrl && event.ctrlKey && target.closest('.xterm')) return true
  if (!isTextField(target)) return false
  const hasModifier = event.ctrlKey || event.metaKey || event.altKey
  if (isMac && typesWithOption(event) && event.key !== readKeyCombo(binding.combo).key) return true
  return binding.yieldsToTextField || (!hasModifier && /^(?:.|Backspace|Delete)$/u.test(event.key))
}

/** On many a Mac's keyboard, `@`, `[`, `|` and `€` are typed with Option and a digit. */
const typesWithOption = ({ key, altKey, ctrlKey, metaKey }: KeyboardEvent) =>
  altKey && !ctrlKey && !metaKey && /^[!-/:-@[-`{-~€]$/.test(key)

const inputsWithoutText = /^(?:button|checkbox|color|file|image|radio|range|reset|submit)$/

const isTextField = (element: HTMLElement): boolean =>
  element.isContentEditable ||
  element instanceof HTMLTextAreaElement ||
  (element instanceof HTMLInputElement && !inputsWithoutText.test(element.type))
