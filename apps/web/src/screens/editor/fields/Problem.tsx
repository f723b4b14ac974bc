interface ProblemProps {
  id?: string
  /** "status" waits until the person has finished typing; "alert" doesn't. */
  role: 'status' | 'alert'
  children: string | null
}

/** A sentence about what was typed. It stands there also when it is empty, so that it moves nothing when it comes. */
export function Problem({ id, role, children }: ProblemProps) {
  return (
    <p id={id} className="error editor-problem" role={role}>
      {children && (
        <>
          <span aria-hidden="true">ⓘ </span>
          {children}
        </>
      )}
    </p>
  )
}
