import {useFocusEffect} from 'expo-router';
import {useCallback} from 'react';
import {useWorkspace} from '#/ui/workspace/context';
import {pcCabinetView} from './cabinet-view';
import {takeScannedPortalCode} from './pairing-code';
import {PortalPairing} from './PortalPairing';

type PcCabinetSectionProps = {
  loggedIn: boolean;
  /** A computer has been let in. */
  onApproved: () => void;
};

export function PcCabinetSection({loggedIn, onApproved}: PcCabinetSectionProps) {
  const {account} = useWorkspace();
  const view = pcCabinetView({loggedIn, razu: account !== null});
  // A code that nobody can use now must not wait for the next account.
  useFocusEffect(
    useCallback(() => {
      if (account === null) takeScannedPortalCode();
    }, [account]),
  );
  if (!view || account === null) return null;
  return <PortalPairing key={account} {...view} account={account} onApproved={onApproved} />;
}
