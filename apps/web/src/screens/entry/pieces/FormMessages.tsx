/** The messages of a form, above its button. Their room is always kept, so that nothing moves when one appears. */
export function FormMessages({ texts }: { texts: readonly (string | false | undefined)[] }) {
  return (
    <div className="form-messages">
      {texts.map(
        (text) =>
          text && (
            <p key={text} className="error" role="alert">
              {text}
            </p>
          ),
      )}
    </div>
  )
}
