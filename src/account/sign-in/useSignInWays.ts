import {useCallback, useState} from 'react';
import {keloClient} from '#/server/clients';
import {useOnlineFocus} from '#/ui/hooks/useOnlineFocus';

/** The ways in that the server offers beside the phone number; none until it has said so. */
export function useSignInWays(): {email: boolean; max: boolean} {
  const [ways, setWays] = useState({email: false, max: false});
  useOnlineFocus(
    useCallback(() => {
      keloClient()
        .me()
        .then(
          me => setWays({email: !!me.email_login_available, max: !!me.max_login_available}),
          () => {},
        );
    }, []),
  );
  return ways;
}
