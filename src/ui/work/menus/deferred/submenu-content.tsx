/*
 * Picks the component that draws a submenu's content by the `kind` of that content, and passes on
 * the menu parts so that the entries match the menu around them.
 */
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import type { DeferredContent } from '../menu-section.ts'
import { AgentPickEntries } from './agent-entries.tsx'
import { ContinueAsEntries } from './continue-as-entries.tsx'
import { OpenInMenu } from './open-in-menu.tsx'
import { RunCommandEntries } from './run-command-entries.tsx'

interface DeferredSubmenuContentProps {
  content: DeferredContent
  parts: MenuParts
  closeMenu: () => void
}

/** The content of a submenu whose entries are read when it opens. */
export function DeferredSubmenuContent({ content, parts, closeMenu }: DeferredSubmenuContentProps) {
  // There is no default case, so a new kind of content needs its own case here to show anything.
  switch (content.kind) {
    case 'agent':
      // Only this kind gets `closeMenu`, for its link to the settings.
      return <AgentPickEntries item={parts.Item} onPick={content.onPick} onNavigate={closeMenu} />
    case 'continue-as':
      return <ContinueAsEntries content={content} parts={parts} />
    case 'run-command':
      return <RunCommandEntries {...content} item={parts.Item} separator={parts.Separator} />
    case 'open-in':
      return <OpenInMenu path={content.path} parts={parts} />
  }
}
