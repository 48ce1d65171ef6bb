import { useEffect, useRef, useState } from 'react';

import { readRememberedUsername, rememberUsername } from '@/utils/account-form';

/** The user name of the sign-in. The remembered one fills the field unless the member types first. */
export function useRememberedUsername() {
  const [{ username, isEdited }, setField] = useState({ username: '', isEdited: false });
  const [isRemembered, setRemembered] = useState(false);
  // The box may change while a sign-in runs, and its end goes by the latest.
  const wanted = useRef(false);

  function tick(isTicked: boolean): void {
    wanted.current = isTicked;
    setRemembered(isTicked);
  }

  const edited = useRef(false);
  useEffect(() => {
    void readRememberedUsername().then((name) => {
      if (name === null || edited.current) return;
      setField({ username: name, isEdited: false });
      tick(true);
    });
  }, []);

  return {
    username,
    isEdited,
    changeUsername(text: string): void {
      edited.current = true;
      setField({ username: text, isEdited: true });
    },
    isRemembered,
    toggleRemembered(): void {
      tick(!wanted.current);
      if (!wanted.current) rememberUsername(null);
    },
    /** To be called once the service has accepted the name. */
    keepUsername: () => rememberUsername(wanted.current ? username : null),
  };
}
