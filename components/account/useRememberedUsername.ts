import { useEffect, useRef, useState } from 'react';

import { readRememberedUsername, rememberUsername } from '@/utils/account/form';

/** The user name of the sign-in. The remembered one fills the field unless the member types first. */
export function useRememberedUsername() {
  const [username, setUsername] = useState('');
  const [isEdited, setEdited] = useState(false);
  const [isRemembered, setRemembered] = useState(false);
  // What counts when something has been waited for: the member may have typed or tapped meanwhile.
  const latest = useRef({ isEdited: false, isRemembered: false });

  function tick(isTicked: boolean): void {
    latest.current.isRemembered = isTicked;
    setRemembered(isTicked);
  }

  useEffect(() => {
    void readRememberedUsername().then((name) => {
      if (name === null || latest.current.isEdited) return;
      setUsername(name);
      tick(true);
    });
  }, []);

  return {
    username,
    isEdited,
    changeUsername(text: string): void {
      latest.current.isEdited = true;
      setEdited(true);
      setUsername(text);
    },
    isRemembered,
    toggleRemembered(): void {
      tick(!isRemembered);
      if (isRemembered) rememberUsername(null);
    },
    /** To be called once the service has accepted the name. */
    keepUsername: () => rememberUsername(latest.current.isRemembered ? username : null),
  };
}
