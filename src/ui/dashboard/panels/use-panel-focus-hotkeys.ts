import { usePageCommand } from '#ui/tasks/page/commands/use-workspace-commands.ts'

const panelNumbers = [1, 2, 3, 4, 5, 6, 7, 8, 9] as const

/** The keys that lead to a panel by its number, and from one region of the page to the next. */
export function usePanelFocusHotkeys(
  focusPanel: (number: (typeof panelNumbers)[number]) => void,
  cycleRegion: (direction: 1 | -1) => void,
  enabled = true,
): void {
  for (const number of panelNumbers) {
    // oxlint-disable-next-line react-hooks/rules-of-hooks -- as many on every render
    usePageCommand(`focus-panel-${number}`, () => focusPanel(number), enabled)
  }
  usePageCommand('region-cycle-next', () => cycleRegion(1), enabled)
  usePageCommand('region-cycle-prev', () => cycleRegion(-1), enabled)
}
