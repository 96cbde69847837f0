import type {ReactNode} from 'react';
import {useContext, useRef} from 'react';
import {View} from 'react-native';
import {ScreenFieldsContext} from './screen-fields';

/** A child of a screen that opens far from its button: the screen scrolls to it when it appears. */
export function ScrolledTo({children}: {children: ReactNode}) {
  const fields = useContext(ScreenFieldsContext);
  const hasAppeared = useRef(false);
  return (
    <View
      onLayout={({nativeEvent}) => {
        if (!hasAppeared.current) fields?.scrollTo(nativeEvent.layout.y);
        hasAppeared.current = true;
      }}
    >
      {children}
    </View>
  );
}
