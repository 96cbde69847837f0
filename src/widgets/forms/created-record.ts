interface CreatedRecord {
  remember: (id: string) => void;
  take: () => string | null;
}

/** Hands a record made on the way back to the form that sent the user to make it. */
export function createdRecord(): CreatedRecord {
  let created: string | null = null;
  return {
    remember(id) {
      created = id;
    },
    take() {
      const id = created;
      created = null;
      return id;
    },
  };
}
