import { type ComponentProps, useId } from 'react'
import { bringIntoSight } from '../../../lib/bring-into-sight.ts'
import { Labelled } from '../../../ui/Labelled.tsx'
import { TextBox } from '../../../ui/TextInput.tsx'

interface LinesFieldProps extends Pick<ComponentProps<'textarea'>, 'rows' | 'placeholder'> {
  label: string
  value: string
  onType: (text: string) => void
}

/** Takes one exact name in each line. */
export function LinesField({ label, onType, ...box }: LinesFieldProps) {
  const id = useId()
  return (
    <Labelled id={id} label={label}>
      <TextBox
        {...box}
        id={id}
        isMono
        // The browser itself shows only the line in which people type.
        onFocus={({ currentTarget }) => bringIntoSight(currentTarget)}
        onType={onType}
      />
    </Labelled>
  )
}
