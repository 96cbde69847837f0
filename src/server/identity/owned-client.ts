type Members = Record<PropertyKey, unknown>;

/**
 * A view with the shape of `client`. Each call waits for a session of its own and then runs on
 * a client built for it, so that none is made for an account that has gone meanwhile.
 */
export function ownedClient<Client extends object, Session>(
  client: Client,
  session: () => Promise<Session>,
  build: (session: Session) => Client,
): Client {
  async function call(path: readonly PropertyKey[], name: PropertyKey, given: unknown[]) {
    let owner = build(await session()) as Members;
    for (const step of path) owner = owner[step] as Members;
    return (owner[name] as (...given: unknown[]) => unknown).apply(owner, given);
  }

  function view(shape: object, path: readonly PropertyKey[]): object {
    // Over an empty object, since a proxy may not stand in for the members of a frozen one.
    return new Proxy(
      {},
      {
        get(_, name) {
          const member = (shape as Members)[name];
          if (typeof member === 'function') return (...given: unknown[]) => call(path, name, given);
          return member && typeof member === 'object' ? view(member, [...path, name]) : member;
        },
      },
    );
  }

  return view(client, []) as Client;
}
