/**
 * Fixed text without props or state. `LoginsHalf` places it outside the tab panel, so it stays the
 * same while records load, after a failed read and in whichever section is open.
 */
export function ServerSight() {
  return (
    <section className="group">
      <h2>What the server can see</h2>
      <dl className="columns note">
        <div>
          <dt className="eyebrow">OUR SERVER SEES</dt>
          <dd>
            Your encrypted data, when it changed, and which agent used which item, when, for what purpose and on which
            site.
          </dd>
        </div>
        <div>
          <dt className="eyebrow">IT NEVER SEES</dt>
          <dd>Your passwords and other secret values, or what your items are called.</dd>
        </div>
      </dl>
    </section>
  )
}
