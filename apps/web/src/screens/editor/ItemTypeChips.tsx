import { ITEM_TYPE_ORDER, ITEM_TYPES } from '@orvane-tavra/web-core'
import type { NewItemType } from '../../lib/places.ts'
import { ChoiceGroup } from '../../ui/ChoiceGroup.tsx'
import { MoreItemTypes } from './MoreItemTypes.tsx'

const CHIPS: readonly { value: NewItemType; label: string }[] = [
  { value: 'login', label: 'Login' },
  { value: 'secure_note', label: 'Secure note' },
  { value: 'card', label: 'Credit card' },
  { value: 'identity', label: 'Identity' },
]

const MORE: readonly { value: NewItemType; label: string }[] = [
  ...ITEM_TYPE_ORDER.map((value) => ({ value, label: ITEM_TYPES[value].label })),
  { value: 'one_time_code' as const, label: 'One-time code' },
].filter(({ value }) => !CHIPS.some((chip) => chip.value === value))

const withSpokenName = (type: { value: NewItemType; label: string }) => ({ ...type, name: `${type.label} item` })

interface ItemTypeChipsProps {
  type: NewItemType
  onPick: (type: NewItemType) => void
}

export function ItemTypeChips({ type, onPick }: ItemTypeChipsProps) {
  return (
    <div className="chips editor-types">
      <ChoiceGroup label="Item type" look="chips" options={CHIPS.map(withSpokenName)} value={type} onPick={onPick} />
      <MoreItemTypes options={MORE.map(withSpokenName)} type={type} onPick={onPick} />
    </div>
  )
}
