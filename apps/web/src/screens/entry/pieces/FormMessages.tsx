/** What a form has to say, above its button. Its room is always there, so that a message moves nothing. */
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
