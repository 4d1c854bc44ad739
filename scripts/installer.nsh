; The installer ends a terminal that is still running, and finds it by its folder. For this, electron-builder writes the
; folder between single quotes in a PowerShell command. So an apostrophe in the folder, as in C:\Users\Sean O'Neill, must
; be doubled during this check. Otherwise the command fails, and the installer finds no terminal.

!include WordFunc.nsh
!include getProcessInfo.nsh
Var pid
Var installFolder

!macro customCheckAppRunning
  !insertmacro IS_POWERSHELL_AVAILABLE
  StrCpy $installFolder $INSTDIR
  ${WordReplace} $INSTDIR "'" "''" "+" $INSTDIR
  !insertmacro _CHECK_APP_RUNNING
  StrCpy $INSTDIR $installFolder
!macroend
