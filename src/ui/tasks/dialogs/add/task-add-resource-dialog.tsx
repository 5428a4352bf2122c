/*
 * Keeps which page of the add-resource dialog is shown, and renders that dialog for one task. The
 * hook holds a single state value and the component reads it; closing sets the value back to
 * `closed`, which unmounts the dialog.
 */
import { useState } from 'react'
import { AddResourceDialog } from '../dialogs.tsx'
import type { LocationView, ResourceCategory } from './dialog-input.ts'

interface Shown {
  /** `kinds`: the list of them. Null: the dialog is closed. */
  category: ResourceCategory | 'kinds' | null
  locationView: LocationView | null
}

export interface AddResourceDialogState extends Shown {
  open: (category: ResourceCategory | 'kinds') => void
  /** @uncalled */
  openLocation: (view: LocationView) => void
  close: () => void
}

const closed: Shown = { category: null, locationView: null }

export function useAddResourceDialog(): AddResourceDialogState {
  const [shown, show] = useState(closed)
  return {
    ...shown,
    // Clears the location view too, so that one left from an earlier `openLocation` does not come
    // along.
    open: (category) => show({ category, locationView: null }),
    openLocation: (locationView) => show({ category: 'location', locationView }),
    close: () => show(closed),
  }
}

interface TaskAddResourceDialogProps {
  taskId: string
  dialog: AddResourceDialogState
}

export function TaskAddResourceDialog({
  taskId,
  dialog: { category, locationView, close },
}: TaskAddResourceDialogProps) {
  // Nothing stays mounted while it is closed, so the next opening starts anew from the initial
  // values.
  if (category === null) return null
  return (
    <AddResourceDialog
      mode="task"
      taskId={taskId}
      initialCategory={category}
      initialLocationView={locationView ?? undefined}
      onClose={close}
    />
  )
}
